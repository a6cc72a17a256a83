import { type Dirent, lstatSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { recordsWith, words } from '../../base/json-of.ts'
import { inSteps } from '../../base/pause.ts'
import { liveGate } from '../macos-access.ts'
import { byLetters } from '../matching/filter-and-sort.ts'
import { isVornideReady, vornideSend } from '../service/request-pipe.ts'

/** A page of a folder: from the search service's index where there is one, else from the disk. */
export async function listDir(folder: string, offset = 0, limit?: number): Promise<ChildListing> {
  const begun = performance.now()
  const told = ({ entries, totalChildren }: ChildListing, source: string) => {
    const ms = (performance.now() - begun).toFixed(1)
    console.debug(`[list-dir] ${source}: ${ms}ms, ${entries.length}/${totalChildren} entries, ${folder}`)
  }
  if (isVornideReady()) {
    try {
      const listing = await vornideListChildren(folder, 'name', offset, limit ?? 300)
      told(listing, 'Vornide')
      return listing
    } catch (error) {
      console.log('[list-dir] Vornide failed, falling back to fs:', error)
    }
  }
  const listing = await fromDisk(folder, offset, limit)
  told(listing, 'FS fallback')
  return listing
}

async function fromDisk(folder: string, offset: number, limit = 0): Promise<ChildListing> {
  const found = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const children = found.filter(entry => entry.isDirectory() || entry.isFile())
  children.sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
  const entries: ChildListing['entries'] = []
  await inSteps(children.slice(offset, limit ? offset + limit : undefined), entry => {
    const path = join(folder, entry.name)
    const isDir = entry.isDirectory()
    entries.push({ name: entry.name, path, isDir, size: isDir ? -1 : sizeOf(path) })
  })
  return { entries, totalChildren: children.length }
}

function sizeOf(path: string): number {
  try {
    return lstatSync(path).size
  } catch {
    return -1
  }
}

type Weight = { name: string; path: string; size: number; isDir: boolean }

/** What in a project's folder takes the most room, as the search service's index has it. */
export async function childWeights(
  folder: string,
  limit: number,
): Promise<{ ok: true; ready: boolean; entries: Weight[]; total: number }> {
  try {
    if (isVornideReady()) {
      const { entries, totalChildren } = await vornideListChildren(folder, 'size', 0, limit)
      const shown = entries.filter(entry => entry.name !== '.quarn')
      const weights = shown.map(({ name, path, size, isDir }) => ({ name, path, size, isDir }))
      return { ok: true, ready: true, entries: weights, total: totalChildren }
    }
  } catch {}
  return { ok: true, ready: false, entries: [], total: 0 }
}

type IndexedChild = {
  name: string
  path: string
  size: number
  isDir: boolean
  modified?: number
  created?: number
}
type ChildListing = { entries: IndexedChild[]; totalChildren: number }

/** What lies in a folder, from the search service's index. Throws the service's refusal. */
async function vornideListChildren(
  path: string,
  sortBy?: string,
  offset?: number,
  limit?: number,
): Promise<ChildListing> {
  // What is undefined is not sent.
  const answer = await vornideSend({ cmd: 'listChildren', path, sortBy: words(sortBy), offset, limit })
  if (answer.error) throw new Error(String(answer.error))
  const entries = recordsWith<IndexedChild>(answer.children, 'name', 'path').map(child => ({
    name: child.name,
    path: child.path,
    size: child.size ?? 0,
    isDir: child.isDir ?? false,
    ...(child.modified ? { modified: child.modified } : {}),
    ...(child.created ? { created: child.created } : {}),
  }))
  return { entries, totalChildren: Number(answer.totalChildren) || 0 }
}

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
