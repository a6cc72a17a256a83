import { homedir } from 'node:os'
import { isRecent } from '../../base/recent.ts'
import { within } from '../../base/within.ts'
import { isInFolder } from '../../install/path-key.ts'
import { NO_INDEX_HINT } from '../answer-texts.ts'
import { longest } from '../matching/matches-query.ts'
import { isSkipped } from '../matching/where-to-search.ts'
import { locate, nameWith, type Wanted } from './locate.ts'
import { ownIndex, refreshUserFileIndex } from './own-index.ts'
import { toolLines } from './tool-lines.ts'

/** Where there are very many files, those made just now are found a little later, the sooner where nothing else is. */
const FRESH_WAIT_MS = { besideOthers: 300, alone: 1000 }

let warnedNoIndex = false
let noSystemIndexAt = 0

/** Asks this system's search tools for paths, the quickest first: our own index, the system's, and walks of the disk. */
export async function findFilesRawLinux(wanted: Wanted): Promise<string[]> {
  if (wanted.folders?.some(isInNoIndex)) return walk(wanted, wanted.folders)
  const own = await inOwnIndex(wanted)
  if (own?.length) return own
  // Nothing in an index of the whole home is an answer, too: walking the disk at every such search would stall it.
  const indexed = (await inSystemIndex(wanted)) ?? own
  if (indexed) return indexed

  const found = await withFd(wanted)
  if (found) return found
  noteNoIndex()
  return walk(wanted)
}

/** Indexes leave out drives that come and go, and ours also what lies in folders that no search shows. */
const isInNoIndex = (folder: string) => !isInFolder(folder, homedir()) || isSkipped(folder)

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

export function resetForTests(): void {
  warnedNoIndex = false
  noSystemIndexAt = 0
}
