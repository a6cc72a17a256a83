import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { textOfBytes } from '../../base/text-of-bytes.ts'
import { projectPath, rulesOfText } from '../rules/never-share-rules.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'

/** The person's never-share list, in a project's root. */
export const DOT_IGNORE = '.quarnignore'

/** The rule lines of a project's never-share list; null when there is none or it can't be read. */
export function neverShareLines(root: string): string[] | null {
  const text = ignoreText(root)
  return text === null ? null : rulesOfText(text)
}

export function ignoreText(root: string): string | null {
  try {
    return textOfBytes(readRegularFile(join(root, DOT_IGNORE)))
  } catch {
    return null
  }
}

/** Writes the list whole, by way of the engine's folder: a process killed meanwhile leaves nothing beside the list. */
export function writeNeverShare(root: string, text: string): void {
  const folder = existsSync(join(root, QUARN_DIR)) ? join(root, QUARN_DIR) : root
  replaceFile(join(root, DOT_IGNORE), text, { temporary: join(folder, `${DOT_IGNORE}.${process.pid}.tmp`) })
}

/** A file's text, for a caller that writes it anew: only a missing file counts as empty. */
export function textOrEmpty(file: string): string {
  try {
    return textOfBytes(readRegularFile(file))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}

/** Whether one of the paths is the never-share list itself. */
export function namesNeverShare(paths: readonly string[]): boolean {
  return paths.some(path => projectPath(path) === DOT_IGNORE)
}
