import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { isHash } from '../../../../base/ids.ts'
import { readFields } from '../../../../base/json-file.ts'
import { replaceFile } from '../../../../base/replace-file.ts'
import { dropBesideCopy } from './copies-beside.ts'
import { readSwaps, writeSwaps } from './swaps-record.ts'

/** After this the record is void and its copies beside go. */
const SETTLE_FIRST_ENDS_MS = 7 * 24 * 60 * 60 * 1000

/** What a person was asked to settle before their first push. */
export type SettleFirstRecord = {
  /** The vault's newest save when they were asked. */
  against: string
  paths: string[]
  /** Others' versions, laid beside the person's own. */
  beside: string[]
  /** The digest each of them was written with. */
  besideHash?: Record<string, string>
  at: number
}

function settleFirstFile(root: string): string {
  return join(root, '.quarn', 'velloran-settle-first.json')
}

/** None when there is none, or it is older than a week. */
export function readSettleFirst(root: string, now = Date.now()): SettleFirstRecord | null {
  const record = recordIn(root)
  return record && now - record.at > SETTLE_FIRST_ENDS_MS ? null : record
}

/** The copies beside that no save takes, for as long as they lie there. */
export function settleFirstCopies(root: string): string[] {
  return recordIn(root)?.beside ?? []
}

/** Ends a record older than a week. Whoever calls this has the copy. */
export function endOldSettleFirst(root: string, now = Date.now()): void {
  const record = recordIn(root)
  if (record && !readSettleFirst(root, now)) endSettleFirst(root, record)
}

export function writeSettleFirst(root: string, record: SettleFirstRecord): void {
  replaceFile(settleFirstFile(root), JSON.stringify(record))
}

/** Removes the record and its copies beside; one that was edited here stays as a file of the person's own. */
export function endSettleFirst(root: string, record: SettleFirstRecord): void {
  const swaps = readSwaps(root)
  for (const copy of record.beside) dropBesideCopy(root, copy, record.besideHash?.[copy], fileOf(record, copy), swaps)
  writeSwaps(root, swaps)
  rmSync(settleFirstFile(root), { force: true })
}

/** The settled file that a copy lies beside. */
function fileOf(record: SettleFirstRecord, copy: string): string {
  const stem = copy.slice(0, copy.lastIndexOf('~'))
  return record.paths.find(path => path.startsWith(stem)) ?? copy
}

function recordIn(root: string): SettleFirstRecord | null {
  const read = readFields(settleFirstFile(root)) as Partial<SettleFirstRecord>
  if (!isHash(read.against) || !Array.isArray(read.paths)) return null
  return { ...(read as SettleFirstRecord), beside: Array.isArray(read.beside) ? read.beside : [] }
}
