import {
  type ClashEntry,
  noPaths,
  type OtherVersion,
  SETTLED_KEPT,
  type SuperpositionRecord,
} from './superposition-record.ts'

/** A side of a clash as the settled list names it. */
export function settledKey(side: { save: string; by: string }): string {
  return `${side.save}|${side.by}`
}

export function unionSettled(...records: SuperpositionRecord[]): string[] {
  return [...new Set(records.flatMap(record => record.settled ?? []))].slice(-SETTLED_KEPT)
}

/**
 * The record without the versions that were settled; the kept version of a path is never taken out. One merge may leave
 * many files in two versions, all of the same two saves: a record that still has a file open did not settle that one.
 */
function withSettled(record: SuperpositionRecord, keys: string[], from: SuperpositionRecord[]): SuperpositionRecord {
  if (keys.length === 0) return record
  const isSettled = (path: string, key: string) =>
    from.some(
      ({ settled = [], paths }) =>
        settled.includes(key) && !paths[path]?.versions.some(version => settledKey(version) === key),
    )
  const paths = noPaths<ClashEntry>()
  for (const [path, entry] of Object.entries(record.paths)) {
    const versions = entry.versions.filter(version => !isSettled(path, settledKey(version)))
    if (versions.length > 0) paths[path] = { ...entry, versions }
  }
  return { ...record, paths, settled: keys }
}

/** Everything that either record holds. `moves` tells where set-aside files of `b` lie now. */
export function mergeRecords(
  a: SuperpositionRecord,
  b: SuperpositionRecord,
  moves: ReadonlyMap<string, string> = new Map(),
): SuperpositionRecord {
  const paths = noPaths<ClashEntry>()
  for (const path of new Set([...Object.keys(a.paths), ...Object.keys(b.paths)])) {
    const mine = a.paths[path]
    const theirs = b.paths[path]
    const moved = (theirs?.versions ?? []).map(version => atNewPlace(version, moves))
    paths[path] = { kept: (mine ?? theirs)!.kept, versions: distinct([...(mine?.versions ?? []), ...moved]) }
  }
  return withSettled({ ...b, ...a, v: 1, paths }, unionSettled(a, b), [a, b])
}

/**
 * The record after an engine merge of its file: what only one side changed since `base` is taken from that side, what
 * both changed is joined. `gone` tells set-aside files that exist no more.
 */
export function threeWayRecord(
  base: SuperpositionRecord,
  mine: SuperpositionRecord,
  now: SuperpositionRecord,
  gone: (place: string) => boolean,
): SuperpositionRecord {
  const paths = noPaths<ClashEntry>()
  for (const path of new Set([base, mine, now].flatMap(record => Object.keys(record.paths)))) {
    const entry = threeWayEntry(path, base, mine, now)
    const versions = entry?.versions.filter(version => !version.at || !gone(version.at)) ?? []
    if (entry && versions.length > 0) paths[path] = { ...entry, versions }
  }
  return withSettled({ ...now, paths }, unionSettled(base, mine, now), [base, mine, now])
}

function threeWayEntry(
  path: string,
  base: SuperpositionRecord,
  mine: SuperpositionRecord,
  now: SuperpositionRecord,
): ClashEntry | undefined {
  const [before, here, merged] = [base.paths[path], mine.paths[path], now.paths[path]]
  if (same(here, before)) return merged
  if (same(merged, before)) return here
  if (!here || !merged) return here ?? merged
  return mergeRecords(only(path, here), only(path, merged)).paths[path]
}

function only(path: string, entry: ClashEntry): SuperpositionRecord {
  const paths = noPaths<ClashEntry>()
  paths[path] = entry
  return { v: 1, paths }
}

function same(a: ClashEntry | undefined, b: ClashEntry | undefined): boolean {
  return JSON.stringify(a ?? null) === JSON.stringify(b ?? null)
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
