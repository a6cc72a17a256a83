import { randomBytes } from 'node:crypto'
import {
  closeSync,
  createReadStream,
  existsSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileSize } from '../../base/files-and-folders.ts'
import { pathKey } from '../../install/path-key.ts'
import { vaultDir } from '../engine/vault-paths.ts'
import { cacheFile } from './cache-file.ts'
import type { ChangeLetter } from './save-row.ts'

/** The largest page, and the largest diff kept in memory. */
export const DIFF_PAGE = 4096

const DIFF_MEMO = 512

/** `isSame` marks a file that was moved, and nothing else. */
export type DiffRow = { change: ChangeLetter; path: string; fromPath?: string; isSame?: true }

/** The rows to answer; all of them without a limit. */
export type DiffSlice = { offset: number; limit: number }
type DiffRead = { files: DiffRow[]; total: number }

/** Whole diffs by their cache file, the least lately stored first. */
const diffMemo = new Map<string, DiffRow[]>()
let olderCacheGone = false

/** The file that holds the changes between two saves, which never change. */
export function diffCachePath(runFolder: string, from: string, to: string): string {
  if (!olderCacheGone) {
    olderCacheGone = true
    rmSync(join(vaultDir(), '.cache', 'diffs'), { recursive: true, force: true })
  }
  return join(cacheFile('diffs-whole', pathKey(runFolder)), `${from}-${to}.jsonl`)
}

/** A diff kept from before, or null. */
export async function readDiffCache(file: string, slice: DiffSlice): Promise<DiffRead | null> {
  const kept = diffMemo.get(file)
  if (kept) return { files: kept.slice(slice.offset, slice.offset + slice.limit), total: kept.length }
  if (!existsSync(file)) return null
  const files: DiffRow[] = []
  let total = 0
  const input = createReadStream(file)
  try {
    for await (const line of createInterface({ input })) {
      if (line === '') continue
      if (total >= slice.offset && files.length < slice.limit) files.push(JSON.parse(line) as DiffRow)
      total++
    }
  } catch {
    return null
  } finally {
    input.destroy()
  }
  // A power cut may leave an empty file, and saves without a difference are quickly compared again.
  if (total === 0) return null
  if (files.length === total) remember(file, files)
  return { files, total }
}

export function remember(file: string, rows: DiffRow[]): void {
  if (rows.length > DIFF_PAGE) return
  diffMemo.delete(file)
  diffMemo.set(file, rows)
  const oldest = diffMemo.size > DIFF_MEMO ? diffMemo.keys().next().value : undefined
  if (oldest !== undefined) diffMemo.delete(oldest)
}

const LINES_A_WRITE = 1000

/** A diff on its way from the engine: only the rows asked for are held, the whole of it goes to a file. */
export type DiffWriter = DiffRead & {
  file: string
  slice: DiffSlice
  temporary: string
  /** None once the file could not be written, as on a full disk: the diff is then answered and not kept. */
  output: number | undefined
  waiting: string[]
}

export function startDiff(file: string, slice: DiffSlice): DiffWriter {
  const temporary = `${file}.${process.pid}.${randomBytes(4).toString('hex')}.tmp`
  let output: number | undefined
  try {
    mkdirSync(dirname(file), { recursive: true })
    output = openSync(temporary, 'w')
  } catch {
    // Answered without being kept.
  }
  return { files: [], total: 0, file, slice, temporary, output, waiting: [] }
}

export function addDiffRow(diff: DiffWriter, row: DiffRow): void {
  if (diff.total >= diff.slice.offset && diff.files.length < diff.slice.limit) diff.files.push(row)
  diff.total++
  diff.waiting.push(JSON.stringify(row))
  if (diff.waiting.length >= LINES_A_WRITE) writeWaiting(diff)
}

/** Puts the whole diff in place. */
export function keepDiff(diff: DiffWriter): void {
  writeWaiting(diff)
  if (diff.output === undefined) return
  closeSync(diff.output)
  diff.output = undefined
  try {
    renameSync(diff.temporary, diff.file)
    noteDiffKept(dirname(dirname(diff.file)), fileSize(diff.file))
  } catch {
    rmSync(diff.temporary, { force: true })
  }
}

export function dropDiff(diff: DiffWriter): void {
  if (diff.output === undefined) return
  closeSync(diff.output)
  diff.output = undefined
  rmSync(diff.temporary, { force: true })
}

function writeWaiting(diff: DiffWriter): void {
  const lines = diff.waiting.splice(0)
  if (diff.output === undefined || lines.length === 0) return
  try {
    writeFileSync(diff.output, `${lines.join('\n')}\n`)
  } catch {
    dropDiff(diff)
  }
}

/** What all kept diffs may weigh together: each is made again in moments. */
const MOST_BYTES = 256 * 1024 ** 2
/** They are weighed again after so much more. */
const MORE_BYTES = 32 * 1024 ** 2

/** The first one is the occasion to weigh those of earlier processes. */
let unweighed = MORE_BYTES

/** Notes that a diff was kept, and removes the oldest ones where there are too many. */
function noteDiffKept(folder: string, bytes: number): void {
  unweighed += bytes
  if (unweighed < MORE_BYTES) return
  unweighed = 0
  pruneDiffs(folder, MOST_BYTES).catch(() => {})
}

export async function pruneDiffs(folder: string, most: number): Promise<void> {
  const kept: { path: string; at: number; bytes: number }[] = []
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    const found = await stat(path).catch(() => undefined)
    if (found) kept.push({ path, at: found.mtimeMs, bytes: found.size })
  }
  let total = kept.reduce((sum, { bytes }) => sum + bytes, 0)
  // The newest may be read page by page just now.
  for (const { path, bytes } of kept.sort((a, b) => a.at - b.at).slice(0, -1)) {
    if (total <= most) return
    await rm(path, { force: true })
    total -= bytes
  }
}

export function resetForTests(): void {
  diffMemo.clear()
  olderCacheGone = false
}
