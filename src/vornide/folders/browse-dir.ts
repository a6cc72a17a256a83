import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { byLetters } from '../by-letters.ts'
import { liveGate } from '../macos-access/read-filter.ts'

/** Times are in milliseconds; what can't be read of an entry is absent. */
type BrowseEntry = { name: string; path: string; isDir: boolean; mtime?: number; size?: number }
type BrowsePage = {
  entries: BrowseEntry[]
  /** Of the whole folder. */
  total: number
  truncated: boolean
  /** The person has not allowed to read here, and did not ask for it now. */
  withheld?: true
  error?: string
}

const NOTHING = { entries: [], total: 0, truncated: false }

/** A folder's folders and files as they are on the disk now, at most so many. `unasked`: nobody clicked on it. */
export async function browseDir(folder: string, most = 2000, { unasked = false } = {}): Promise<BrowsePage> {
  if (unasked && !liveGate().mayRead(folder)) return { ...NOTHING, withheld: true }
  try {
    const found = await readdir(folder, { withFileTypes: true })
    const folders = found.filter(entry => entry.isDirectory()).sort(byName)
    const files = found.filter(entry => entry.isFile()).sort(byName)
    const total = folders.length + files.length
    const shown = [...folders, ...files].slice(0, most)
    const entries = await Promise.all(shown.map(entry => browseEntry(folder, entry)))
    return { entries, total, truncated: total > entries.length }
  } catch (error) {
    return { ...NOTHING, error: (error as Error).message }
  }
}

async function browseEntry(folder: string, entry: Dirent): Promise<BrowseEntry> {
  const path = join(folder, entry.name)
  const isDir = entry.isDirectory()
  const stats = await stat(path).catch(() => undefined)
  if (!stats) return { name: entry.name, path, isDir }
  return { name: entry.name, path, isDir, mtime: stats.mtimeMs, ...(isDir ? {} : { size: stats.size }) }
}

const byName = (a: Dirent, b: Dirent) => byLetters(a.name, b.name)
