import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { statAt } from './stat-at.ts'

/**
 * Makes a folder that a person named, with those above it; answers the outermost one made. One by one, as Node's own way
 * never ends in a place that takes no folders, such as /proc.
 */
export function makeFolders(path: string): string | undefined {
  // Windows refuses to make the top of a drive, though it is there.
  if (statAt(path)?.isDirectory()) return undefined
  const above = dirname(path) === path ? undefined : makeFolders(dirname(path))
  try {
    mkdirSync(path)
  } catch (error) {
    // Somebody else may have made it just now.
    if (statAt(path)?.isDirectory()) return above
    throw error
  }
  return above ?? path
}
