import { posix, resolve, win32 } from 'node:path'
import { realOf } from '../base/real-of.ts'

/** Whether paths that differ only in letter case name one thing here. */
export const FOLDS_CASE = foldsCase(process.platform)

/**
 * The key by which paths are compared wherever two processes or two spellings may meet: absolute, normalised, without
 * a trailing separator, in lower case where the platform folds it. Links are not followed.
 */
export function pathKey(path: string, platform: NodeJS.Platform = process.platform): string {
  const key = (platform === 'win32' ? win32 : posix).resolve(path)
  return foldsCase(platform) ? key.toLowerCase() : key
}

/**
 * A folder as the system names it to every program that stands in it: with links followed, as far as it exists. Windows
 * names it as somebody went there. Projects are listed this way, or nobody would be found to stand in one.
 */
export function realPlace(folder: string): string {
  return process.platform === 'win32' ? resolve(folder) : realOf(folder)
}

/** Whether a path is the folder or lies inside it, by their keys. */
export function isInFolder(path: string, folder: string, platform: NodeJS.Platform = process.platform): boolean {
  const key = pathKey(path, platform)
  const above = pathKey(folder, platform)
  const separator = platform === 'win32' ? '\\' : '/'
  return key === above || key.startsWith(above.endsWith(separator) ? above : above + separator)
}

/** Where a path is once the folder was moved; one outside it stays where it is. */
export function movedAlong(path: string, from: string, to: string): string {
  return isInFolder(path, from) ? to + path.slice(from.length) : path
}

function foldsCase(platform: NodeJS.Platform): boolean {
  return platform === 'win32' || platform === 'darwin'
}
