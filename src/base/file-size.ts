import { lstatSync, readdirSync, type Stats, statSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from './folder-entries.ts'

/** Nothing for a file that cannot be examined, such as one deleted meanwhile. */
export function fileSize(path: string): number {
  try {
    return statSync(path).size
  } catch {
    return 0
  }
}

/** What the files under a folder weigh; what cannot be read is left out. */
export function dirBytes(folder: string): number {
  return entriesOf(folder).reduce((sum, entry) => {
    const path = join(folder, entry.name)
    return sum + (entry.isDirectory() ? dirBytes(path) : entry.isFile() ? fileSize(path) : 0)
  }, 0)
}

const MOST_ENTRIES = 250_000

export type SizeOnDisk = { bytes: number; files: number; isDir: boolean }

/** What a file or folder weighs, links not followed; a lower bound for a tree of over 250,000 entries. */
export function sizeOnDisk(path: string): SizeOnDisk {
  const size: SizeOnDisk = { bytes: 0, files: 0, isDir: attempt(() => statSync(path).isDirectory()) ?? false }
  const waiting = [path]
  for (let examined = 0; examined <= MOST_ENTRIES; examined++) {
    const entry = waiting.pop()
    if (entry === undefined) break
    const stats = attempt((): Stats => lstatSync(entry))
    if (!stats || stats.isSymbolicLink()) continue
    if (stats.isDirectory()) for (const name of attempt(() => readdirSync(entry)) ?? []) waiting.push(join(entry, name))
    else {
      size.bytes += stats.size
      size.files++
    }
  }
  return size
}

/** An entry that cannot be examined is passed over. */
function attempt<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
