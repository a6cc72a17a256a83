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

export function readRecord(store: Store, save: Save | undefined): ClashRecord {
  const file = save && fileAt(store, save.files, RECORD)
  const bytes = file && readPiece(store, file.hash)
  try {
    const record = JSON.parse(bytes?.toString() ?? '') as ClashRecord
    if (record.v === 1 && typeof record.paths === 'object' && !Array.isArray(record.paths))
      return { ...record, paths: byPath(record.paths) }
  } catch {
    // A record that does not read is an empty one, here as in every copy.
  }
  return { v: 1, paths: byPath() }
}

/** A project may have a file called `constructor`. */
export function byPath(...entries: ClashRecord['paths'][]): ClashRecord['paths'] {
  return Object.assign(Object.create(null), ...entries)
}
