import { existsSync, mkdirSync, statSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, extname, isAbsolute, join, parse, resolve } from 'node:path'
import { isFolder } from '../../../base/files-and-folders.ts'
import { fewAtATime } from '../../../base/pause.ts'
import type { Choice, Window } from '../../desktop.ts'
import { userFolder } from '../user-folders.ts'
import type { Windows } from '../windows.ts'
import { askInWindow } from './ask.ts'

const LOOKS_AT_ONCE = 32

/** What the chooser's page begins with. */
export type Beginning = { choice: Choice; places: Place[]; listing: Listing; picked: string[]; name: string }

/** Lets the person choose files or folders; an empty list when they chose none. */
export function choose(windows: Windows, choice: Choice, over?: Window): Promise<string[]> {
  return askInWindow(
    windows,
    {
      script: 'chooser',
      title: choice.title,
      size: { width: 780, height: 560 },
      handlers: {
        async begin(): Promise<Beginning> {
          const { folder, name } = startOf(choice.start)
          const picked = name ? [join(folder, name)] : []
          return { choice, places: usualPlaces(), listing: await listFolder(folder), picked, name }
        },
        list: (path: string, from: string) => listFolder(folderMeant(path, from)),
        make: (parent: string, name: string) => makeFolder(parent, name),
        pathOf(folder: string, name: string) {
          // Whoever names a file anew means one of the same kind.
          const path = resolve(folder, name.trim() + (extname(name) ? '' : extname(startOf(choice.start).name)))
          return { path, isThere: statSync(path, { throwIfNoEntry: false }) !== undefined }
        },
      },
      answer: sent => chosen(choice, sent),
      closed: [],
    },
    over,
  )
}

/** What was chosen a moment ago may be gone by now, and a name that was typed may lead anywhere. */
function chosen({ what, several }: Choice, sent: unknown): string[] {
  if (!Array.isArray(sent) || !sent.every(path => typeof path === 'string' && isAbsolute(path)))
    throw new Error('nothing that can be chosen')
  const paths = sent.slice(0, several ? undefined : 1) as string[]
  for (const path of paths) {
    if (what === 'save') {
      if (isFolder(path)) throw new Error(`${path} is a folder`)
      if (!isFolder(dirname(path))) throw new Error(`There is no folder ${dirname(path)}`)
      continue
    }
    const fits = isFolder(path) === (what === 'folder')
    if (!fits || (what === 'file' && !statSync(path, { throwIfNoEntry: false })))
      throw new Error(`${path} is not there any more`)
  }
  return paths
}

/** Where a chooser starts: in a folder, or at a file that lies or will lie there. */
function startOf(start: string | undefined): { folder: string; name: string } {
  let folder = resolve(start || homedir())
  if (isFolder(folder)) return { folder, name: '' }
  const name = basename(folder)
  while (!isFolder(folder) && dirname(folder) !== folder) folder = dirname(folder)
  return { folder, name }
}

/** The person's folders, and the drives of the computer. */
function usualPlaces(): Place[] {
  const names = ['home', 'desktop', 'documents', 'downloads', 'pictures', 'videos'] as const
  const places = names.map(name => ({ name: name[0]!.toUpperCase() + name.slice(1), path: userFolder(name) }))
  return [...places.filter(({ path }, i) => isFolder(path) && (i === 0 || path !== places[0]!.path)), ...drives()]
}

function drives(): Place[] {
  if (process.platform !== 'win32') return [{ name: 'This computer', path: '/' }]
  const letters = Array.from({ length: 26 }, (_, i) => `${String.fromCharCode(65 + i)}:\\`)
  return letters.filter(isFolder).map(path => ({ name: path.slice(0, 2), path }))
}

export type Entry = { name: string; path: string; folder: boolean; size: number; changed: number }
export type Place = { name: string; path: string }
export type Listing = { path: string; parts: Place[]; entries: Entry[]; error?: string }

const byName = new Intl.Collator(undefined, { numeric: true })

/** What lies in a folder, folders first. */
async function listFolder(path: string): Promise<Listing> {
  const place = { path, parts: partsOf(path) }
  try {
    const names = await readdir(path)
    const entries = await fewAtATime(names, LOOKS_AT_ONCE, name => entryAt(join(path, name)))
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

/** A link that leads nowhere is nothing to choose. */
async function entryAt(path: string): Promise<Entry | undefined> {
  try {
    const found = await stat(path)
    return { name: basename(path), path, folder: found.isDirectory(), size: found.size, changed: found.mtimeMs }
  } catch {
    return undefined
  }
}

function partsOf(path: string): Place[] {
  const { root } = parse(path)
  const parts: Place[] = []
  for (let at = path; at !== root; at = dirname(at)) parts.unshift({ name: basename(at), path: at })
  return [{ name: root === '/' ? '/' : root.slice(0, -1), path: root }, ...parts]
}

/** The folder that somebody means by a path: that of a file, where it is one. */
function folderMeant(typed: string, from: string): string {
  const path = resolve(from, typed.replace(/^~(?=[\\/]|$)/, homedir()))
  return isFolder(path) || !existsSync(path) ? path : dirname(path)
}

/** Answers the new folder, or why there is none. */
function makeFolder(parent: string, name: string): { path: string } | { error: string } {
  const path = join(parent, name)
  if (!name.trim() || dirname(path) !== resolve(parent)) return { error: `A folder can't be called "${name}"` }
  if (existsSync(path)) return { error: `"${name}" is there already` }
  try {
    mkdirSync(path)
    return { path }
  } catch (error) {
    return { error: (error as Error).message }
  }
}
