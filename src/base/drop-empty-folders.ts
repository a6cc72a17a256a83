import { rmdirSync } from 'node:fs'
import { dirname } from 'node:path'

/** Removes a folder and those above it, up to `root`, as far as nothing is left in them. Both are absolute. */
export function dropEmptyFolders(root: string, folder: string): void {
  try {
    for (let at = folder; at !== root; at = dirname(at)) rmdirSync(at)
  } catch {
    // It holds something else.
  }
}
