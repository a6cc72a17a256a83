import { join } from 'node:path'
import { entriesOf } from '../../base/folder-entries.ts'
import { DOT, hasDot } from '../engine/vault-paths.ts'

/** A folder somewhere below this one that is a copy of a project of its own, or nothing. */
export function copyInside(folder: string): string | undefined {
  for (const entry of entriesOf(folder)) {
    if (!entry.isDirectory() || entry.name === DOT) continue
    const below = join(folder, entry.name)
    const copy = hasDot(below) ? below : copyInside(below)
    if (copy !== undefined) return copy
  }
  return undefined
}
