import { statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { readPosition } from '../../history/position.ts'
import type { SaveRow } from '../../history/save-row.ts'
import { SUPERPOSED_FILE } from '../../rules/own-folders.ts'
import { type ClashesWithSaves, clashesWithSaves } from './clash-history.ts'

/** History rows with the marks of the clashes that their saves opened or settled. */
export async function withClashMarks(root: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const marks = await clashMarks(root)
  if (marks.size === 0) return rows
  return rows.map(row => {
    const mark = marks.get(row.signature.toLowerCase())
    return mark ? { ...row, ...mark } : row
  })
}

/** What a save did to a clash that was kept side by side. */
type ClashMark = { clash: 'opened' | 'settled'; clashOpen?: true }

type ClashMarks = Map<string, ClashMark>

/** The marks of a copy, for as long as neither its position nor the record of clashes changes. */
const clashMemo = new Map<string, { key: string; marks: ClashMarks }>()

const clashReads = new Map<string, { key: string; marks: Promise<ClashMarks> }>()

async function clashMarks(folder: string): Promise<ClashMarks> {
  const root = resolve(folder)
  const position = await readPosition(root)
  const key = [position?.tip ?? '', position?.revision ?? '', recordStamp(root)].join('|')
  const kept = clashMemo.get(root)
  if (kept?.key === key) return kept.marks
  const running = clashReads.get(root)
  if (running?.key === key) return running.marks
  const read = { key, marks: readMarks(root, kept?.marks ?? new Map()) }
  clashReads.set(root, read)
  try {
    const marks = await read.marks
    clashMemo.set(root, { key, marks })
    return marks
  } finally {
    if (clashReads.get(root) === read) clashReads.delete(root)
  }
}

/** A history must be shown also when its clashes cannot be read: the marks known before then stand. */
async function readMarks(root: string, before: ClashMarks): Promise<ClashMarks> {
  try {
    // A project that ever kept a clash keeps its record. Without one, its whole history need not be searched for it.
    if (recordStamp(root) === '') return new Map()
    const here = await clashesWithSaves(root, { all: true, local: true })
    const isWhole = here.open.every(clash => clash.opened)
    return marksOf(isWhole ? here : await clashesWithSaves(root, { all: true }))
  } catch {
    return before
  }
}

function marksOf({ open, settled }: ClashesWithSaves): ClashMarks {
  const marks: ClashMarks = new Map()
  for (const clash of settled) {
    if (clash.settled) marks.set(clash.settled.save.toLowerCase(), { clash: 'settled' })
    const opened = clash.opened?.save.toLowerCase()
    if (opened && !marks.has(opened)) marks.set(opened, { clash: 'opened' })
  }
  for (const { opened } of open) if (opened) marks.set(opened.save.toLowerCase(), { clash: 'opened', clashOpen: true })
  return marks
}

function recordStamp(root: string): string {
  try {
    const { mtimeMs, size } = statSync(join(root, SUPERPOSED_FILE))
    return `${mtimeMs}|${size}`
  } catch {
    return ''
  }
}
