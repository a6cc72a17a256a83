/*
 * Looks into folders for a chooser and makes new ones. Paths are first settled by startOf or
 * folderMeant, then listFolder reads the folder and describes its entries through entryAt.
 * Expected failures come back as words in the result: listFolder gives an error beside an empty
 * list, and makeFolder gives an error instead of a path.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, parse, resolve } from 'node:path'
import { fewAtATime } from '../../../base/few-at-a-time.ts'
import { isFolder } from '../../../base/is-folder.ts'
import { userFolder } from '../user-folders.ts'

export type Entry = { name: string; path: string; folder: boolean; size: number; changed: number }
export type Place = { name: string; path: string }
export type Listing = { path: string; parts: Place[]; entries: Entry[]; error?: string }

const LOOKS_AT_ONCE = 32
const byName = new Intl.Collator(undefined, { numeric: true })

/** What lies in a folder, folders first. */
export async function listFolder(path: string): Promise<Listing> {
  // Made before the reading starts, so that a folder that can't be read still has its path and the
  // way up.
  const place = { path, parts: partsOf(path) }
  try {
    const names = await readdir(path)
    const entries = await fewAtATime(names, LOOKS_AT_ONCE, name => entryAt(join(path, name)))
    // Entries that entryAt couldn't look at are dropped before sorting, since the comparison reads
    // their fields.
    return {
      ...place,
      entries: entries
        .filter(entry => entry !== undefined)
        .sort((a, b) => Number(b.folder) - Number(a.folder) || byName.compare(a.name, b.name)),
    }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return { ...place, entries: [], error: WHY[code ?? ''] ?? message }
  }
}

const DENIED = 'You may not look into this folder'
const MISSING = 'There is no such folder'
const WHY: Record<string, string> = { EACCES: DENIED, EPERM: DENIED, ENOENT: MISSING, ENOTDIR: MISSING }

/** The folder that somebody means by a path: that of a file, where it is one. */
export function folderMeant(typed: string, from: string): string {
  // Only a "~" that stands alone or before a slash means home: "~/Plans" does, "~x" is an ordinary
  // name.
  const path = resolve(from, typed.replace(/^~(?=[\\/]|$)/, homedir()))
  // A path that doesn't exist is kept as it is, so that listing it tells the person that it is
  // missing.
  return isFolder(path) || !existsSync(path) ? path : dirname(path)
}

/** Where a chooser starts: in a folder, or at a file that lies or will lie there. */
export function startOf(start: string | undefined): { folder: string; name: string } {
  let folder = resolve(start || homedir())
  if (isFolder(folder)) return { folder, name: '' }
  const name = basename(folder)
  // Climbs to the nearest folder that exists and stops at the root, which is its own parent. With
  // only /a there, /a/b/c.txt gives folder /a and name c.txt.
  while (!isFolder(folder) && dirname(folder) !== folder) folder = dirname(folder)
  return { folder, name }
}

/** Answers the new folder, or why there is none. */
export function makeFolder(parent: string, name: string): { path: string } | { error: string } {
  const path = join(parent, name)
  // Refuses blank names and those that lead elsewhere: "x/y" has parent/x as its folder, not the
  // parent.
  if (!name.trim() || dirname(path) !== resolve(parent)) return { error: `A folder can't be called "${name}"` }
  if (existsSync(path)) return { error: `"${name}" is there already` }
  try {
    mkdirSync(path)
    return { path }
  } catch (error) {
    return { error: (error as Error).message }
  }
}

/** The person's folders, and the drives of the computer. */
export function usualPlaces(): Place[] {
  const names = ['home', 'desktop', 'documents', 'downloads', 'pictures', 'videos'] as const
  const places = names.map(name => ({ name: name[0]!.toUpperCase() + name.slice(1), path: userFolder(name) }))
  // Folders that are the same as home are left out, so that home isn't listed twice.
  return [...places.filter(({ path }, i) => isFolder(path) && (i === 0 || path !== places[0]!.path)), ...drives()]
}

function drives(): Place[] {
  if (process.platform !== 'win32') return [{ name: 'This computer', path: '/' }]
  const letters = Array.from({ length: 26 }, (_, i) => `${String.fromCharCode(65 + i)}:\\`)
  return letters.filter(isFolder).map(path => ({ name: path.slice(0, 2), path }))
}

function partsOf(path: string): Place[] {
  const { root } = parse(path)
  const parts: Place[] = []
  // The path must be absolute, or the walk up never meets the root. /a/b gives "/", "a" and "b".
  for (let at = path; at !== root; at = dirname(at)) parts.unshift({ name: basename(at), path: at })
  return [{ name: root === '/' ? '/' : root.slice(0, -1), path: root }, ...parts]
}

/** A link that leads nowhere is nothing to choose. */
async function entryAt(path: string): Promise<Entry | undefined> {
  try {
    const found = await stat(path)
    return { name: basename(path), path, folder: found.isDirectory(), size: found.size, changed: found.mtimeMs }
  } catch {
    return undefined
  }
}
