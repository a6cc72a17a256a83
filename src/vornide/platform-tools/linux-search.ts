import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { xdgFolder } from '../../base/program-folders.ts'
import { within } from '../../base/time-limit.ts'
import { isRecent } from '../../base/times.ts'
import { isInFolder } from '../../install/path-key.ts'
import { longest } from '../matching/matches-query.ts'
import { isSkipped, SKIP_DIRS } from '../matching/where-to-search.ts'
import { locate, nameWith, toolLines, type Wanted } from './tool-lines.ts'

export const NO_INDEX_HINT =
  'No file index found (plocate). Search is walking the disk, which is far slower. Install it with `sudo apt install plocate`, `sudo pacman -S plocate` or `sudo dnf install plocate`, then run `sudo updatedb`.'

/** Where there are very many files, those made just now are found a little later, the sooner where nothing else is. */
const FRESH_WAIT_MS = { besideOthers: 300, alone: 1000 }

let warnedNoIndex = false
let noSystemIndexAt = 0

/** Asks this system's search tools for paths, the quickest first: our own index, the system's, and walks of the disk. */
export async function findFilesRawLinux(wanted: Wanted): Promise<string[]> {
  if (wanted.folders?.some(isInNoIndex)) return walk(wanted, wanted.folders)
  const own = await inOwnIndex(wanted)
  if (own?.length) return own
  // What was made since the index was built is in none: single folders are soon looked through.
  if (own && wanted.folders) return walk(wanted, wanted.folders)
  // Nothing in an index of the whole home is an answer, too: walking the disk at every such search would stall it.
  const indexed = (await inSystemIndex(wanted)) ?? own
  if (indexed) return indexed

  const found = await withFd(wanted)
  if (found) return found
  noteNoIndex()
  return walk(wanted)
}

/** Indexes leave out drives that come and go, and ours also what lies in folders that no search shows. */
const isInNoIndex = (folder: string) => !isInFolder(folder, homedir()) || isSkipped(relative(homedir(), folder))

/** Whether a search had to walk the disk because no index was there. */
export function lacksIndex(): boolean {
  return warnedNoIndex
}

/** Files made since the index was built are worth building it again, now and then. */
async function inOwnIndex(wanted: Wanted): Promise<string[] | undefined> {
  const index = ownIndex()
  if (!index) return undefined
  const renewed = refreshUserFileIndex()
  const found = await locate('plocate', wanted, index)
  const waitMs = found?.length === 0 ? FRESH_WAIT_MS.alone : FRESH_WAIT_MS.besideOthers
  return (await within(renewed, waitMs)) ? locate('plocate', wanted, index) : found
}

/** Most machines have none; asking for it at every search costs more than the search. */
async function inSystemIndex(wanted: Wanted): Promise<string[] | undefined> {
  if (isRecent(noSystemIndexAt, 60_000)) return undefined
  const found = (await locate('plocate', wanted)) ?? (await locate('locate', wanted))
  if (!found) noSystemIndexAt = Date.now()
  return found
}

async function withFd({ words, fits, most }: Wanted): Promise<string[] | undefined> {
  for (const fd of ['fdfind', 'fd']) {
    const there = await toolLines(fd, ['--version'], { most: 1, limitMs: 3000 })
    if (!there.ok) continue
    // It would leave out hidden and ignored files, read the word as a pattern or an option, and never leave /proc.
    const which = ['-H', '-I', '-i', '--fixed-strings', '--exclude', '/proc', '--exclude', '/sys']
    const args = [...which, '-0', '--', longest(words), '/']
    const plain = (path: string) => path.replace(/(?<=.)\/$/, '')
    const run = { most, fits: (path: string) => fits(plain(path)), limitMs: 30_000, end: '\0' } as const
    const { lines, ok } = await toolLines(fd, args, run)
    return ok || lines.length > 0 ? lines.map(plain) : undefined
  }
  return undefined
}

/** One folder that cannot be read makes `find` fail, and what it printed is right all the same. */
async function walk({ words, fits, most }: Wanted, folders = [homedir()]): Promise<string[]> {
  const names = words.flatMap(word => ['-iname', nameWith(word)])
  const args = [...folders, '(', '-type', 'f', '-o', '-type', 'd', ')', ...names, '-print0']
  return (await toolLines('find', args, { most, fits, limitMs: 30_000, end: '\0' })).lines
}

function noteNoIndex(): void {
  if (warnedNoIndex) return
  warnedNoIndex = true
  console.log(`[search] ${NO_INDEX_HINT}`)
}

const REFRESH_COOLDOWN_MS = 30_000

let maintainOwnIndex = false
let refreshedAt = 0
let refreshing: Promise<boolean> | undefined

/** Whether this process keeps an index of the person's home folder. Only Linux has one; macOS keeps its own. */
export function setMaintainOwnIndex(on: boolean): void {
  maintainOwnIndex = on
}

/** The index to ask; nothing where none is kept here or none is built yet, which then begins. */
function ownIndex(): string | undefined {
  if (!maintainOwnIndex) return undefined
  if (existsSync(indexFile())) return indexFile()
  void refreshUserFileIndex()
  return undefined
}

/** Builds the index anew, at most every 30 s unless forced, and answers whether that succeeded. */
export async function refreshUserFileIndex(force = false): Promise<boolean> {
  if (process.platform !== 'linux' || !maintainOwnIndex) return false
  if (refreshing) return refreshing
  if (!force && isRecent(refreshedAt, REFRESH_COOLDOWN_MS)) return false
  refreshing = build(indexFile()).catch(() => false)
  try {
    return await refreshing
  } finally {
    refreshing = undefined
    refreshedAt = Date.now()
  }
}

async function build(file: string): Promise<boolean> {
  mkdirSync(dirname(file), { recursive: true })
  // Folders that no search shows would fill the few rows that are read of an answer.
  const where = ['--database-root', homedir(), '--prune-bind-mounts', 'no', '--add-prunenames', SKIP_DIRS.join(' ')]
  const args = ['--require-visibility', '0', '--output', file, ...where]
  const built = await toolLines('updatedb', args, { most: Number.POSITIVE_INFINITY, limitMs: 120_000 })
  if (!built.ok) return false
  // Where the system's settings leave the home out, say because it lies on a network, the index is empty.
  const any = await locate('plocate', { words: [''], fits: () => true, most: 1 }, file)
  if (any?.length) return true
  rmSync(file, { force: true })
  return false
}

const indexFile = () => join(xdgFolder('CACHE'), 'velloran', 'locate.db')

export function resetForTests(): void {
  warnedNoIndex = false
  noSystemIndexAt = 0
  maintainOwnIndex = false
  refreshedAt = 0
  refreshing = undefined
}
