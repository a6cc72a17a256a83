import { existsSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { statAt } from './stat-at.ts'

/**
 * Makes a folder that a person named, with those above it; answers the outermost one made. Node's own way to do so never
 * ends in a place that takes no folders, such as /proc, so the first one is made alone.
 */
export function makeFolders(path: string): string | undefined {
  // Windows refuses to make the top of a drive, though it is there.
  if (statAt(path)?.isDirectory()) return undefined
  let first = path
  while (!existsSync(dirname(first)) && dirname(first) !== first) first = dirname(first)
  let made: string | undefined
  try {
    mkdirSync(first)
    made = first
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  const rest = mkdirSync(path, { recursive: true })
  return made ?? rest
}
