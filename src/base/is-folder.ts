import { statSync } from 'node:fs'

/** Whether a path leads to a folder. What can't be looked at is none. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}
