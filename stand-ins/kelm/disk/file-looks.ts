import { closeSync, lstatSync, openSync, type Stats } from 'node:fs'
import { createRequire } from 'node:module'

/** What shows that a file has changed without reading it. */
export type FileLook = Pick<Stats, 'size' | 'mtimeMs' | 'ctimeMs' | 'mode'>

/** How a folder's entries look, four numbers for each in that order. What is no file has its mode alone. */
export type FileLooks = Float64Array<ArrayBuffer>

const NUMBERS = 4
/** So many files take longer than loading a shorter way to them. */
const MANY = 10_000
const [KIND, FILE, FOLDER] = [0o170000, 0o100000, 0o040000]

export function looksOf(place: string, names: readonly string[]): FileLooks {
  if (names.length > MANY) askDirectly()
  const looks: FileLooks = new Float64Array(names.length * NUMBERS)
  const folder = statx && openSync(place, 'r')
  try {
    for (const [at, name] of names.entries()) {
      if (folder !== undefined && statx!(folder, name, NO_LINKS, BASICS, into) === 0) noteTold(looks, at * NUMBERS)
      else noteStats(looks, at * NUMBERS, lstatSync(place + name, { throwIfNoEntry: false }))
    }
  } finally {
    if (folder !== undefined) closeSync(folder)
  }
  return looks
}

/** The look of the entry at this place in the list, if it is there. */
export function lookIn(looks: FileLooks, at: number): FileLook | undefined {
  const first = at * NUMBERS
  const mode = looks[first + 3]!
  return mode === 0 ? undefined : { size: looks[first]!, mtimeMs: looks[first + 1]!, ctimeMs: looks[first + 2]!, mode }
}

export function isFile({ mode }: Pick<FileLook, 'mode'>): boolean {
  return (mode & KIND) === FILE
}

export function isFolder({ mode }: Pick<FileLook, 'mode'>): boolean {
  return (mode & KIND) === FOLDER
}

function noteStats(looks: FileLooks, first: number, stats: Stats | undefined): void {
  if (stats?.isFile()) looks.set([stats.size, stats.mtimeMs, stats.ctimeMs], first)
  if (stats) looks[first + 3] = stats.mode
}

type Statx = (folder: number, name: string, flags: number, wanted: number, into: Uint8Array) => number

let statx: Statx | undefined

/**
 * From now on Linux itself is asked, which takes half as long: the platform names each file by its whole path, and makes an
 * object of the answer. Loading the way there is worth it for very many files only.
 */
export function askDirectly(): void {
  if (process.platform !== 'linux' || statx) return
  try {
    const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
    statx = koffi.load(null).func('int statx(int folder, const char *name, int flags, uint32_t wanted, void *into)')
  } catch {
    // The platform tells the same.
  }
}

const [NO_LINKS, BASICS] = [0x100, 0x7ff]
/** What the system tells of one file, the same on each machine, in words of four bytes. */
const told = new Uint32Array(64)
const into = new Uint8Array(told.buffer)
const [MODE, SIZE, CHANGED, MODIFIED] = [7, 10, 24, 28]
const HIGH = 2 ** 32

function noteTold(looks: FileLooks, first: number): void {
  const mode = told[MODE]! & 0xffff
  looks[first + 3] = mode
  if (!isFile({ mode })) return
  looks[first] = told[SIZE]! + told[SIZE + 1]! * HIGH
  looks[first + 1] = milliseconds(MODIFIED)
  looks[first + 2] = milliseconds(CHANGED)
}

/** Counted as the platform does, so that both ways find the same. */
function milliseconds(at: number): number {
  return (told[at]! + (told[at + 1]! | 0) * HIGH) * 1000 + told[at + 2]! / 1e6
}
