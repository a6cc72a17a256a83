import { asFields, isRecord } from '../../base/json-of.ts'
import type { ProjectRecord, ProjectsFile } from './project-record.ts'

type Fields = Record<string, unknown>

/** What a projects file held when it was loaded or last saved: the ground on which its changes are told from others'. */
export type Snapshot = { records: Map<string, Fields>; top: Fields }

export function snapshotOf(file: ProjectsFile): Snapshot {
  const { projects, ...top } = copyOf(file as unknown as { projects: ProjectRecord[] } & Fields)
  return { records: new Map(projects.map(record => [record.path, record as Fields])), top }
}

/**
 * Brings into `file` what other processes wrote to disk since its snapshot, so that only this process's own changes
 * differ from the disk. A record removed elsewhere comes back only when it was changed here. Without a snapshot every
 * record that the file lacks stays.
 */
export function mergeFromDisk(file: ProjectsFile, snapshot: Snapshot | undefined, disk: ProjectsFile): void {
  const seen = snapshot?.records ?? new Map<string, Fields>()
  const onDisk = new Map(disk.projects.map(record => [record.path, record]))
  const mine = new Set(file.projects.map(record => record.path))
  const addedElsewhere = disk.projects.filter(record => !mine.has(record.path) && !seen.has(record.path))

  const removedElsewhere = (record: ProjectRecord) =>
    !onDisk.has(record.path) && seen.has(record.path) && same(seen.get(record.path), record)

  file.projects = file.projects.filter(record => !removedElsewhere(record))
  for (const record of file.projects) {
    const before = seen.get(record.path)
    const now = onDisk.get(record.path)
    if (before && now) becomeRecord(record, changesOnto(before, record, now))
  }
  mergeTop(snapshot?.top ?? {}, file as unknown as Fields, disk as unknown as Fields)
  file.projects.push(...addedElsewhere)
}

function mergeTop(before: Fields, mine: Fields, disk: Fields): void {
  for (const key of keysOf(before, mine, disk)) {
    if (key === 'projects' || key === 'version') continue
    const merged =
      isRecord(mine[key]) || isRecord(disk[key])
        ? changesOnto(asFields(before[key]), asFields(mine[key]), asFields(disk[key]))
        : same(mine[key], before[key])
          ? disk[key]
          : mine[key]
    const empty = isRecord(merged) && Object.keys(merged).length === 0
    if (merged === undefined || (empty && mine[key] === undefined)) delete mine[key]
    else mine[key] = merged
  }
}

/** The disk's fields, with those changed that differ between the snapshot and this process's. */
function changesOnto(before: Fields, mine: Fields, disk: Fields): Fields {
  const merged = { ...disk }
  for (const name of keysOf(before, mine)) {
    if (same(before[name], mine[name])) continue
    if (mine[name] === undefined) delete merged[name]
    else merged[name] = mine[name]
  }
  return merged
}

function becomeRecord(record: ProjectRecord, fields: Fields): void {
  for (const name of Object.keys(record)) if (!(name in fields)) delete (record as Fields)[name]
  Object.assign(record, fields)
}

function keysOf(...objects: Fields[]): Set<string> {
  return new Set(objects.flatMap(Object.keys))
}

function same(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

function copyOf<T>(value: T): T {
  return JSON.parse(JSON.stringify(value)) as T
}
