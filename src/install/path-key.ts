import { posix, win32 } from 'node:path'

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

/** Whether a path is the folder or lies inside it, by their keys. */
export function isInFolder(path: string, folder: string, platform: NodeJS.Platform = process.platform): boolean {
  const key = pathKey(path, platform)
  const above = pathKey(folder, platform)
  const separator = platform === 'win32' ? '\\' : '/'
  return key === above || key.startsWith(above.endsWith(separator) ? above : above + separator)
}

function foldsCase(platform: NodeJS.Platform): boolean {
  return platform === 'win32' || platform === 'darwin'
}
