import { randomBytes } from 'node:crypto'
import { closeSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileSize } from '../../../base/file-size.ts'
import type { DiffRead, DiffRow, DiffSlice } from './diff-cache.ts'
import { noteDiffKept } from './prune-diffs.ts'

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
