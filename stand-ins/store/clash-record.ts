import { asFields, asList, fieldsOf, recordsWith, textsIn } from '../../src/base/json-of.ts'
import type { Store } from './database.ts'
import { fileAt } from './file-lists.ts'
import { readPiece } from './pieces.ts'
import type { Save } from './saves.ts'

/** The file in which every copy of a project reads what clashed, and what was settled. */
export const RECORD = '.velloran/superposed'

export type Version = {
  by: string
  whoId?: string
  save: string
  at: string | null
  deleted?: true
  base?: string
  against: string
}
type Entry = { kept: { by: string; whoId?: string; save: string }; versions: Version[] }
export type ClashRecord = { v: 1; paths: Record<string, Entry>; settled?: string[] }

/** What is no entry of a record counts as none, and a record that does not read as an empty one, as in every copy. */
export function readRecord(store: Store, save: Save | undefined): ClashRecord {
  const file = save && fileAt(store, save.files, RECORD)
  const record = fieldsOf(String(file && readPiece(store, file.hash)))
  if (record.v !== 1) return { v: 1, paths: byPath() }
  const paths = Object.entries(asFields(record.paths)).filter((entry): entry is [string, Entry] => isEntry(entry[1]))
  const settled = record.settled !== undefined && { settled: textsIn(record.settled) }
  return { ...record, v: 1, paths: byPath(Object.fromEntries(paths)), ...settled }
}

function isEntry(value: unknown): boolean {
  const { kept, versions } = asFields(value)
  const sides = [kept, ...asList(versions)]
  return Array.isArray(versions) && recordsWith<Version>(sides, 'by', 'save').length === sides.length
}

/** A project may have a file called `constructor`. */
export function byPath(...entries: ClashRecord['paths'][]): ClashRecord['paths'] {
  return Object.assign(Object.create(null), ...entries)
}
