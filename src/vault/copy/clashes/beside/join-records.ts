import { unknownMaker } from '../../../history/save-maker.ts'
import {
  type ClashEntry,
  emptyRecord,
  noPaths,
  type OtherVersion,
  parseRecord,
  recordAsText,
  SETTLED_KEPT,
  type SuperpositionRecord,
} from './superposition-record.ts'

/** Every version that either record holds, but for those that the other one settled. */
export function mergeRecords(
  a: SuperpositionRecord,
  b: SuperpositionRecord,
  { base = emptyRecord(), moves = new Map() }: Joining = {},
): SuperpositionRecord {
  const paths = noPaths<ClashEntry>()
  for (const path of new Set([...Object.keys(a.paths), ...Object.keys(b.paths)])) {
    const mine = openStill(path, a, b, base)
    const theirs = openStill(path, b, a, base)
    const versions = distinct([...mine, ...theirs.map(version => atNewPlace(version, moves))])
    // Where more versions wait the file clashed last, and that clash said what stays at the path.
    const entry = (theirs.length > mine.length ? b : a).paths[path]
    if (entry && versions.length > 0) paths[path] = { ...entry, versions }
  }
  const settled = unionSettled(a, b)
  return { ...b, ...a, v: 1, paths, ...(settled.length > 0 && { settled }) }
}

type Joining = {
  /** The record that both come from, when it is known. */
  base?: SuperpositionRecord
  /** Where set-aside files of the second record lie now. */
  moves?: ReadonlyMap<string, string>
}

/** The same of their texts. */
export function joinedRecords(base: string, mine: string, theirs: string): string {
  const record = mergeRecords(parseRecord(mine), parseRecord(theirs), { base: parseRecord(base) })
  return recordAsText(record)
}

/** Whether a record lists every version that another one does. */
export function listsEvery(record: SuperpositionRecord, { paths }: SuperpositionRecord): boolean {
  return Object.entries(paths).every(([path, { versions }]) => versions.every(version => lists(record, path, version)))
}

/**
 * A file's versions in one record that the other did not settle. The settled list names saves and not files, and a save
 * may have clashed there in another file alone: it tells of this one when both records come from one that had the clash,
 * or when it names the other side of the clash, too.
 */
function openStill(
  path: string,
  { paths }: SuperpositionRecord,
  other: SuperpositionRecord,
  base: SuperpositionRecord,
): OtherVersion[] {
  const { kept, versions = [] } = paths[path] ?? {}
  const { settled = [] } = other
  const names = (save: string | undefined) => settled.some(key => key.startsWith(`${save}|`))
  const knew = (version: OtherVersion) => lists(base, path, version) || names(version.against) || names(kept?.save)
  return versions.filter(
    version => lists(other, path, version) || !settled.includes(settledKey(version)) || !knew(version),
  )
}

function lists({ paths }: SuperpositionRecord, path: string, version: OtherVersion): boolean {
  return paths[path]?.versions.some(one => settledKey(one) === settledKey(version)) ?? false
}

function atNewPlace(version: OtherVersion, moves: ReadonlyMap<string, string>): OtherVersion {
  const moved = version.at ? moves.get(version.at) : undefined
  return moved ? { ...version, at: moved } : version
}

function distinct(versions: OtherVersion[]): OtherVersion[] {
  const byKey = new Map<string, OtherVersion>()
  for (const version of versions) {
    const key = JSON.stringify([version.save, version.at ?? '', version.by])
    if (!byKey.has(key)) byKey.set(key, version)
  }
  return [...byKey.values()]
}

export function unionSettled(...records: SuperpositionRecord[]): string[] {
  return [...new Set(records.flatMap(record => record.settled ?? []))].slice(-SETTLED_KEPT)
}

/** What a settled clash leaves in that list: every side, also those whose place at the path a later clash gave away. */
export function settledSides({ kept, versions }: ClashEntry): string[] {
  const sides = [kept, ...versions]
  const earlier = versions.flatMap(({ against }) =>
    against && !sides.some(side => side.save === against) ? [{ ...unknownMaker(against), save: against }] : [],
  )
  return [...sides, ...earlier].map(settledKey)
}

/** A side of a clash as the settled list names it. */
function settledKey(side: { save: string; by: string }): string {
  return `${side.save}|${side.by}`
}
