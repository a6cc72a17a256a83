import { statSync } from 'node:fs'

/** Whether a path leads to a folder. What can't be looked at is none. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** The same of one that can be opened: on macOS an application is a folder, too, which that would start. */
export function isPlainFolder(path: string): boolean {
  return isFolder(path) && !/\.app[/\\]*$/i.test(path)
}
