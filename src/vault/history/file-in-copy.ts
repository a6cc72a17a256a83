import { existsSync } from 'node:fs'
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { isPlainPath } from '../rules/path-in-project.ts'
import { viewRulesOf } from './view-rules-file.ts'

export const NOT_IN_PROJECT = 'that file is not in this project'

/** A copy, as its caller named it, and a path inside it with forward slashes. */
type FileInCopy = { root: string; rel: string }

/** The copy and the file's path inside it, or null for a file that is not the copy's. */
export function rootFor(root: string, file: string, mustExist = true): FileInCopy | null {
  const given = String(file ?? '')
  const name = isOddName(root, given) ? given : slashed(root, given.trim())
  if (name === '') return null
  if (isAbsolute(name)) {
    const rel = inRoot(root, name)
    return isPlainPath(rel) && !isAbsolute(rel) ? { root, rel } : null
  }
  if (!isPlainPath(name)) return null
  if (!mustExist || existsSync(join(root, name))) return { root, rel: name }
  const own = `${basename(resolve(root))}/`
  const rest = name.startsWith(own) ? name.slice(own.length) : ''
  if (rest !== '' && existsSync(join(root, rest))) return { root, rel: rest }
  // A partial copy's history may know a file that its view leaves out.
  return viewRulesOf(root).mode === 'whole' ? null : { root, rel: name }
}

/** The same in another project folder, whose files need not exist. */
export function fileInFolder(folder: string, file: string): FileInCopy | null {
  const rel = slashed(folder, String(file ?? ''))
  return isPlainPath(rel) && !isAbsolute(rel) ? { root: folder, rel } : null
}

/** A name as somebody gave it, with "/" between its parts. So counts a backslash, but for a file here that has one. */
export function slashed(folder: string, name: string): string {
  return isOddName(folder, name) ? name : name.replaceAll('\\', '/')
}

/** Whether a file here has just this name, with a backslash in it or blanks around it. */
function isOddName(folder: string, name: string): boolean {
  return sep !== '\\' && /\\|^\s|\s$/.test(name) && existsSync(resolve(folder, name))
}

/** An absolute path as a project path. */
export function inRoot(root: string, path: string): string {
  return relative(resolve(root), path).split(sep).join('/')
}
