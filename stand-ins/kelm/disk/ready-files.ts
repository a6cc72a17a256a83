/*
 * Writes the files of a save on up to four threads while their content still arrives, into a
 * folder `ready` beside the store, and later renames whole top folders from there into place.
 * `writersOf` decides whether this pays and maps each hash to its paths; `write` then hands
 * parcels to the threads, and `ready` waits for their answers. What they report is gathered by
 * folder and name, and `placeReady` uses it to choose what to move. `end` belongs after `ready`,
 * because a thread that exits counts as a failure.
 */
import { existsSync, renameSync, rmSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import { canBeHere } from '../../../src/base/file-names.ts'
import type { Arrived } from '../../store/exchange.ts'
import { type FileEntry, filesBelow } from '../../store/file-lists.ts'
import { isFresh } from '../../store/fresh.ts'
import { leadsElsewhere } from '../../store/guarded-folders.ts'
import { isOnePart } from '../../store/pieces.ts'
import { isInView } from '../content-rules.ts'
import type { Copy, ReadyFiles } from '../copy.ts'
import { entryAt } from './disk-files.ts'
import type { Parcel, ParcelFile, Written } from './file-writer.ts'
import { mayBeGitHead } from './git-head.ts'
import type { SeenFolder } from './seen.ts'

type ReadyWriters = {
  /** Takes content as it arrives. */
  write(arrived: Arrived[]): Promise<void>
  /** The files, once all are written; nothing when one could not be, so that the usual way tells why. */
  ready(): Promise<ReadyFiles | undefined>
  end(): void
}

/** With fewer the threads take longer to start than they spare. */
const LEAST_FILES = 3000
const MOST_THREADS = 4
/**
 * Measured in packed bytes over all threads; `write` does not resolve while more is waiting, which
 * slows down whoever brings the content.
 */
const MOST_WAITING = 32 * 1024 * 1024
const PROGRAM = join(import.meta.dirname, 'file-writer.cjs')

function readyFolder({ dot }: Copy): string {
  return join(dot, 'ready')
}

export function dropReady(copy: Copy): void {
  rmSync(readyFolder(copy), { recursive: true, force: true })
}

/** Threads that write the files of a save as their content comes; none for few files, or where names need a closer look. */
export async function writersOf(copy: Copy, files: string): Promise<ReadyWriters | undefined> {
  if (copy.diskNames || !existsSync(PROGRAM)) return undefined
  const places = placesOf(copy, files)
  // This counts different contents, not paths: 5,000 files with the same text count as one.
  if (places.size < LEAST_FILES) return undefined
  // Leftovers have to go first, since the threads open files with `wx`, which fails where one
  // exists.
  dropReady(copy)
  const { Worker } = await import('node:worker_threads')
  const threads = Array.from({ length: Math.min(MOST_THREADS, availableParallelism()) }, () => new Worker(PROGRAM))
  return directed(readyFolder(copy), places, threads)
}

type Place = [path: string, executable: boolean]

/** Where each content goes. */
function placesOf(copy: Copy, files: string): Map<string, Place[]> {
  const places = new Map<string, Place[]>()
  for (const [path, { hash, executable }] of filesBelow(copy.store, files) as Iterable<[string, FileEntry]>) {
    // Paths skipped here are not made ready, so they are left to the usual way.
    if (leadsElsewhere(path) || !canBeHere(path) || !isInView([], path) || mayBeGitHead(path)) continue
    const same = places.get(hash)
    if (same) same.push([path, executable === true])
    else places.set(hash, [[path, executable === true]])
  }
  return places
}

function directed(folder: string, places: Map<string, Place[]>, threads: Worker[]): ReadyWriters {
  const folders: ReadyFiles['folders'] = new Map()
  // One queue for each thread, in the order of posting. A thread answers its parcels in that order
  // too, so an answer belongs to the first in its queue.
  const waiting: { hashes: string[]; files: ParcelFile[]; load: number }[][] = threads.map(() => [])
  let failed = false
  let wake = () => {}
  const fail = () => {
    failed = true
    wake()
  }
  for (const [index, thread] of threads.entries()) {
    thread.on('error', fail)
    // Without this, `untilWaiting` would wait forever for the answer of a thread that is gone.
    thread.on('exit', fail)
    thread.on('message', (written: Written) => {
      const { hashes, files } = waiting[index]!.shift()!
      if (written) noteFiles(folders, hashes, files, written)
      else failed = true
      wake()
    })
  }
  const load = () => waiting.flat().reduce((sum, parcel) => sum + parcel.load, 0)
  const untilWaiting = async (most: number) => {
    // Looks again after each answer, as one parcel less may not be enough.
    while (!failed && load() > most) await new Promise<void>(resolve => (wake = resolve))
  }
  return {
    async write(arrived) {
      const { parcel, hashes } = parcelOf(folder, arrived, places)
      if (failed || hashes.length === 0) return
      // The shortest queue gets the parcel, and the first of equals wins: lengths 2, 1, 1 choose
      // index 1.
      const least = Math.min(...waiting.map(parcels => parcels.length))
      const index = waiting.findIndex(parcels => parcels.length === least)
      // The extra 1 lets a parcel of empty files count as well; otherwise `ready` could answer
      // before it is written. The length is read before posting, which hands the buffer over and
      // leaves it empty here.
      waiting[index]!.push({ hashes, files: parcel.files, load: parcel.bytes.length + 1 })
      threads[index]!.postMessage(parcel, [parcel.bytes.buffer])
      await untilWaiting(MOST_WAITING)
    },
    async ready() {
      await untilWaiting(0)
      return failed ? undefined : { folders }
    },
    end() {
      for (const thread of threads) void thread.terminate()
    },
  }
}

/** Files of several parts are left to the usual way. */
function parcelOf(
  folder: string,
  arrived: Arrived[],
  places: Map<string, Place[]>,
): { parcel: Parcel; hashes: string[] } {
  // Room for everything that arrived, skipped parts included, so the end may stay unused.
  const bytes = new Uint8Array(arrived.reduce((sum, one) => sum + one.bytes.length, 0))
  const files: ParcelFile[] = []
  const hashes: string[] = []
  let start = 0
  for (const part of arrived) {
    if (!part.last || !isOnePart(part)) continue
    // Parts of 100 and 50 bytes get the ranges 0 to 100 and 100 to 150. Paths with the same
    // content share one range, so its bytes travel once.
    const end = start + part.bytes.length
    bytes.set(part.bytes, start)
    for (const [path, executable] of places.get(part.hash) ?? []) {
      files.push([path, start, end, part.size, executable])
      hashes.push(part.hash)
    }
    start = end
  }
  return { parcel: { folder, bytes, files }, hashes }
}

function noteFiles(folders: ReadyFiles['folders'], hashes: string[], files: ParcelFile[], written: Float64Array): void {
  for (const [index, [path]] of files.entries()) {
    const folder = folderOf(path)
    let records = folders.get(folder)
    if (!records) folders.set(folder, (records = new Map()))
    const name = path.slice(path.lastIndexOf('/') + 1)
    // Three numbers for each file, in the order the thread wrote them: the file at index 2 has
    // those at 6, 7 and 8.
    const [size = 0, modified = 0, changed = 0] = written.subarray(index * 3, index * 3 + 3)
    records.set(name, [name, size, modified, changed, hashes[index]!])
  }
}

export function isReady({ folders }: ReadyFiles, path: string): boolean {
  return folders.get(folderOf(path))?.has(path.slice(path.lastIndexOf('/') + 1)) === true
}

/**
 * Gives 'a/b' for 'a/b/c.txt' and '' for 'c.txt'. Without the lower bound of 0, the -1 for a
 * missing slash would cut off the last letter instead.
 */
export function folderOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

/**
 * Moves each of the copy's first folders into place that is not there yet and whose ready files are all among those wanted.
 * Answers which files those are, and what is known of them; others are left to be written one by one.
 */
export function placeReady(
  copy: Copy,
  ready: ReadyFiles,
  wanted: Iterable<{ path: string }>,
): { isPlaced: (path: string) => boolean; seen: Map<string, SeenFolder> } {
  const { folders } = ready
  const unwanted = new Map<string, number>()
  // Counts the ready files below each first folder that nobody wants. With 3 in `src` and 2 in
  // `src/x` it starts at 5; if 4 are wanted, 1 remains and `src` is not moved, as the rename would
  // bring that file along.
  const count = (folder: string, by: number) => unwanted.set(firstOf(folder), (unwanted.get(firstOf(folder)) ?? 0) + by)
  for (const [folder, records] of folders) count(folder, records.size)
  for (const { path } of wanted) if (isReady(ready, path)) count(folderOf(path), -1)
  // The filter does the moving itself: `place` runs only for a count of 0, and a folder it could
  // not move is left out.
  const placed = new Set([...unwanted.keys()].filter(first => unwanted.get(first) === 0 && place(copy, first)))
  const seen = new Map<string, SeenFolder>()
  const now = Date.now()
  for (const [folder, records] of folders) {
    if (!placed.has(firstOf(folder))) continue
    // Fresh files are not noted as seen, because another change could leave them with the same
    // times.
    const sure = [...records].filter(([, [, , mtimeMs, ctimeMs]]) => !isFresh({ mtimeMs, ctimeMs }, now))
    seen.set(folder, new Map(sure))
  }
  return { isPlaced: path => placed.has(firstOf(path)) && isReady(ready, path), seen }
}

function firstOf(path: string): string {
  return path.split('/', 1)[0]!
}

function place(copy: Copy, folder: string): boolean {
  // '' stands for files at the top, which have no folder to rename. The look at the disk comes
  // first because a rename can silently replace an empty folder on some systems.
  if (folder === '' || entryAt(copy, folder)) return false
  try {
    renameSync(join(readyFolder(copy), folder), join(copy.folder, folder))
    return true
  } catch {
    // Somebody has made one meanwhile.
    return false
  }
}
