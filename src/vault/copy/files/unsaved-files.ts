import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { fileStamp, savedHere } from './saved-here.ts'

/** How a refusal begins where text would be lost that no save has. */
export const SAVE_FIRST = 'save first: '

/**
 * Looks which files hold text that would be lost with them: not the copy's current save's, and not what `written`, a
 * list of digests, says we put there. The answer stays good later on, since a file written to meanwhile counts as unsaved.
 */
export async function unsavedFiles(
  root: string,
  paths: readonly string[],
  written: Readonly<Record<string, string | null>> = {},
): Promise<(path: string) => boolean> {
  const saved = new Map<string, string>()
  for (const path of paths) {
    const file = join(root, path)
    if (!existsSync(file)) continue
    const stamp = fileStamp(file)
    const ours = typeof written[path] === 'string' && fileSha256(file) === written[path]
    if (ours || (await savedHere(root, path))) saved.set(path, stamp)
  }
  return path => existsSync(join(root, path)) && saved.get(path) !== fileStamp(join(root, path))
}
