import { accessSync, constants, copyFileSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { withFileLock } from '../../base/file-lock.ts'
import { flushToDiskSync } from '../../base/flush-to-disk.ts'
import { asFields, isRecord, jsonOf } from '../../base/json-of.ts'
import type { Refused } from '../../base/refused.ts'
import { privateDir, RENAME_TRIES, renameOver, replaceFile } from '../../base/replace-file.ts'
import { sleepSync } from '../../base/sleep-sync.ts'
import { pathKey } from '../../install/path-key.ts'
import { projectsPath, vaultDir } from '../engine/vault-paths.ts'
import type { ProjectRecord, ProjectsFile } from './project-record.ts'

export type { ProjectRecord, ProjectsFile } from './project-record.ts'

/** Whether a save of the projects file was written; a refused one left the file as it was. */
export type ProjectsSaved = { ok: true } | { ok: false; error: string }

export const NO_PROJECT: ProjectsSaved = { ok: false, error: 'project not found' }

const VERSION = 8
const READ_TRIES = 40
const READ_WAIT_MS = 10
/** How long readers make do with a stand-in before the file is tried again. */
const STAND_IN_MS = 5000

type Read = { file: ProjectsFile; from: 'disk' | 'no file' | 'last good read' }

const snapshots = new WeakMap<ProjectsFile, Snapshot>()
let lastGood: ProjectsFile | undefined
/** The version of the file last read when a newer build wrote it. */
let newerVersion: number | undefined
let memo: { key: string; file: ProjectsFile; until: number } | undefined

/** The projects file as it is on disk, for a caller that may change and save it. */
export function loadProjects(): ProjectsFile {
  const { file } = readOrPutBack()
  snapshots.set(file, snapshotOf(file))
  return file
}

/** The projects file for readers, who must not change what they get. Parsed only after the file changed. */
export function projectsNow(): Readonly<ProjectsFile> {
  const key = fileKey(projectsPath())
  if (key === undefined) return { version: VERSION, projects: [] }
  if (memo?.key !== key || Date.now() >= memo.until) {
    const { file, from } = readOrPutBack()
    memo = { key, file, until: from === 'disk' ? Number.POSITIVE_INFINITY : Date.now() + STAND_IN_MS }
  }
  return memo.file
}

/** Writes the changes made to a loaded file, merged with what other processes wrote meanwhile. */
export function saveProjects(file: ProjectsFile): ProjectsSaved {
  let saved: ProjectsSaved = { ok: true }
  try {
    // What is kept of projects below it, old files too, is as private as they are.
    privateDir(vaultDir())
    withFileLock(projectsPath(), () => {
      saved = saveProjectsHeld(file)
    })
  } catch (error) {
    return notWritten((error as Error).message)
  }
  return saved
}

/** Why the list can't be opened: then nobody knows which folders are projects. */
export function whyListIsClosed(): string | undefined {
  try {
    accessSync(projectsPath(), constants.R_OK)
    return undefined
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return code === 'ENOENT' ? undefined : `your list of projects can't be read: ${message}`
  }
}

/** The record whose folder this is, both resolved. */
export function projectOf(file: Readonly<ProjectsFile>, path: string): ProjectRecord | undefined {
  const folder = pathKey(path)
  return file.projects.find(record => pathKey(record.path) === folder)
}

/** The record whose path is exactly this, for readers. */
export function recordAt(path: string): Readonly<ProjectRecord> | undefined {
  return projectsNow().projects.find(record => record.path === path)
}

/** Loads, changes the one record and saves; a file without the record, or with it unchanged, is left alone. */
export function changeProject(path: string, change: (record: ProjectRecord) => void): ProjectsSaved {
  const file = loadProjects()
  const record = projectOf(file, path)
  if (!record) return NO_PROJECT
  const before = JSON.stringify(record)
  change(record)
  return JSON.stringify(record) === before ? { ok: true } : saveProjects(file)
}

/** Whether the project with exactly this path has a cloud copy. */
export function isPublished(path: string): boolean {
  return !!recordAt(path)?.vaultAt
}

/** Whether it has one, and sends its saves there by itself. */
export function sendsBySelf(path: string): boolean {
  const { vaultAt, autoPush } = recordAt(path) ?? {}
  return !!vaultAt && autoPush === true
}

export function resetForTests(): void {
  lastGood = undefined
  newerVersion = undefined
  memo = undefined
}

function saveProjectsHeld(file: ProjectsFile): ProjectsSaved {
  memo = undefined
  const disk = readPuttingBack()
  if (disk.from === 'last good read') {
    const { error } = notSaved('it could not be read to merge with')
    const wayOn = `Put a copy from a backup at ${projectsPath()}, or delete that file and add your folders again`
    return { ok: false, error: `${error}. ${wayOn}` }
  }
  if (newerVersion !== undefined)
    return notSaved(
      `it is version ${newerVersion}, written by a newer Velloran than this one (${VERSION}); update this one`,
    )
  // Without a file on disk nothing was written elsewhere, and nothing counts as removed there.
  if (disk.from === 'disk') mergeFromDisk(file, snapshots.get(file), disk.file)
  file.version = VERSION
  const text = JSON.stringify(file, null, 2)
  const saved = writeProjectsFile(text)
  if (!saved.ok) return saved
  snapshots.set(file, snapshotOf(file))
  try {
    replaceFile(copyPath(), text, { flush: false })
  } catch {
    // The last copy serves.
  }
  return saved
}

type Fields = Record<string, unknown>

/** What a projects file held when it was loaded or last saved: the ground on which its changes are told from others'. */
type Snapshot = { records: Map<string, Fields>; top: Fields }

function snapshotOf(file: ProjectsFile): Snapshot {
  const { projects, ...top } = copyOf(file as unknown as { projects: ProjectRecord[] } & Fields)
  return { records: new Map(projects.map(record => [record.path, record as Fields])), top }
}

function copyOf<T>(value: T): T {
  return JSON.parse(JSON.stringify(value)) as T
}

/**
 * Brings into `file` what other processes wrote to disk since its snapshot, so that only this process's own changes
 * differ from the disk. A record removed elsewhere comes back only when it was changed here. Without a snapshot every
 * record that the file lacks stays.
 */
function mergeFromDisk(file: ProjectsFile, snapshot: Snapshot | undefined, disk: ProjectsFile): void {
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

/** What was last written, for when the file itself is damaged: nothing else tells which folders are projects. */
function copyPath(): string {
  return `${projectsPath()}.copy`
}

/** For readers: a damaged file gets whole at once, or each of them would tell of it until something is written. */
function readOrPutBack(): Read {
  let read = readProjectsFile()
  if (read.from !== 'last good read' || !copyOnDisk()) return read
  try {
    withFileLock(projectsPath(), () => {
      read = readPuttingBack()
    })
  } catch {
    // What stands in serves until there is room.
  }
  return read
}

/** To be called while the lock is held. */
function readPuttingBack(): Read {
  const read = readProjectsFile()
  return read.from === 'last good read' && isPutBack() ? readProjectsFile() : read
}

/** Has the copy take the place of a damaged file, which is kept beside it. To be called while the lock is held. */
function isPutBack(): boolean {
  const damaged = textOf(projectsPath())
  const copy = copyOnDisk()
  if (typeof damaged !== 'object' || !copy) return false
  copyFileSync(projectsPath(), `${projectsPath()}.unreadable-${Date.now()}`)
  return writeProjectsFile(JSON.stringify(copy, null, 2)).ok
}

function copyOnDisk(): ProjectsFile | undefined {
  const copy = textOf(copyPath())
  return typeof copy === 'object' ? parsed(copy.text) : undefined
}

function notSaved(why: string): Refused {
  return refusedSave(`projects.json not saved: ${why}`)
}

function notWritten(why: string): Refused {
  return refusedSave(`your list of projects was not saved: ${why}`)
}

function refusedSave(error: string): Refused {
  console.warn(`[vault] ${error}`)
  return { ok: false, error }
}

function writeProjectsFile(text: string): ProjectsSaved {
  const file = projectsPath()
  const temporary = `${file}.${process.pid}.tmp`
  try {
    // On the disk before it takes the old one's place: a power cut must not leave an empty registry.
    writeFileSync(temporary, text)
    flushToDiskSync(temporary)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  try {
    renameOver(temporary, file)
    return { ok: true }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    try {
      writeFileSync(file, text)
    } catch {
      // The temporary file stays: it may be the only whole copy left.
      return notWritten(message)
    }
    rmSync(temporary, { force: true })
    if (code === 'EPERM' || code === 'EACCES' || code === 'EBUSY')
      console.warn(`[vault] projects.json needed a direct write after ${RENAME_TRIES} rename attempts (${code})`)
    return { ok: true }
  }
}

function readProjectsFile(): Read {
  for (let attempt = 0; attempt < READ_TRIES; attempt++) {
    if (attempt > 0) sleepSync(READ_WAIT_MS)
    const text = textOf(projectsPath())
    if (text === 'missing') return { file: { version: VERSION, projects: [] }, from: 'no file' }
    const file = parsed(text?.text)
    if (!file) {
      if (text && isLeftAlone()) break
      continue
    }
    newerVersion = Number.isFinite(file.version) && file.version > VERSION ? file.version : undefined
    file.version = VERSION
    lastGood = structuredClone(file)
    return { file, from: 'disk' }
  }
  console.warn('[vault] projects.json could not be read; the last good read stands in')
  const standIn = copyOnDisk() ?? structuredClone(lastGood)
  return { file: standIn ?? { version: VERSION, projects: [] }, from: 'last good read' }
}

/** Whether nobody has just been writing the file: it does not get whole by waiting. */
function isLeftAlone(): boolean {
  const changedAt = statSync(projectsPath(), { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
  return Date.now() - changedAt > READ_TRIES * READ_WAIT_MS
}

function textOf(path: string): { text: string } | 'missing' | undefined {
  try {
    return { text: readFileSync(path, 'utf8') }
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'missing' : undefined
  }
}

function parsed(text: string | undefined): ProjectsFile | undefined {
  const file = jsonOf(text ?? '') as Partial<ProjectsFile> | null
  return Array.isArray(file?.projects) ? (file as ProjectsFile) : undefined
}

function fileKey(path: string): string | undefined {
  try {
    const { mtimeMs, size, ino } = statSync(path)
    return [path, mtimeMs, size, ino].join('|')
  } catch {
    return undefined
  }
}
