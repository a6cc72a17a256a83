/** The committed record of the clashes kept side by side in a project. */
export const SUPERPOSED_FILE = '.velloran/superposed'
/** The committed folder of the versions set aside. */
export const VERSIONS_DIR = '.velloran/versions'

/** The version that the project's saves carry at the path. */
export type KeptVersion = { by: string; whoId?: string; save: string; deleted?: boolean }

/** A version set aside: `at` is its file in the versions folder, null when that side deleted the file. */
export type OtherVersion = {
  by: string
  whoId?: string
  save: string
  at: string | null
  deleted?: boolean
  base?: string
  against?: string
}

/** What became of a clashing path after its clash. */
export type PathSince = { kind: 'deleted' | 'moved'; by: string; save: string; number?: number; movedTo?: string }

export type ClashEntry = { kept: KeptVersion; versions: OtherVersion[]; since?: PathSince }

/** Keys of `paths` are relative to the project with "/"; keys this version does not know are carried over. */
export type SuperpositionRecord = {
  v: 1
  paths: Record<string, ClashEntry>
  settled?: string[]
  [unknown: string]: unknown
}

/** An entry left out of the record as unsafe. */
export type RecordRefusal = { path: string; why: string }

export function readSuperposed(root: string): SuperpositionRecord {
  throw new Error(`not built: ${root}`)
}

export function parseRecord(text: string): SuperpositionRecord {
  throw new Error(`not built: ${text}`)
}

/** Writes the record, or deletes the file when it holds neither a path nor a settled key. */
export function writeSuperposed(root: string, record: SuperpositionRecord): void {
  throw new Error(`not built: ${root} ${record.v}`)
}

export function recordRefusals(record: SuperpositionRecord): RecordRefusal[] {
  throw new Error(`not built: ${record.v}`)
}

/** The sentence for a path that the record names but that was left out as unsafe. */
export function refusedWords(record: SuperpositionRecord, path: string): string | null {
  throw new Error(`not built: ${record.v} ${path}`)
}
