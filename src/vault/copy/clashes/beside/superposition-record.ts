import { mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readRegularFile } from '../../../../base/files-and-folders.ts'
import { isRecord } from '../../../../base/json-of.ts'
import { plainText } from '../../../../base/plain-text.ts'
import { replaceOrOverwrite } from '../../../../base/replace-file.ts'
import { storedNameProblem, storedPathProblem } from '../../../../base/stored-path.ts'
import { KELM_DIR, QUARN_DIR, SUPERPOSED_FILE, VERSIONS_DIR } from '../../../rules/own-folders.ts'
import { textAtRevision } from '../../files/file-at.ts'

/** How many settled sides a record remembers. */
export const SETTLED_KEPT = 500

const SETTLED_KEY_MAX = 200

const REFUSED_PATH_MAX = 200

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

const refusals = new WeakMap<SuperpositionRecord, RecordRefusal[]>()

export function readSuperposed(root: string): SuperpositionRecord {
  const text = recordText(root)
  if (recordIn(text)) return parseRecord(text)
  // While a merge waits at the record itself the engine has marked lines in it, and this side's text beside it.
  return parseRecord(recordText(root, '~mine'))
}

/** The record file's text, or null when there is none. */
export function recordText(root: string, mark = ''): string | null {
  try {
    return readRegularFile(join(root, SUPERPOSED_FILE + mark)).toString('utf8')
  } catch {
    return null
  }
}

/** The record of clashes that a save holds; an empty one without a save. */
export async function superposedAt(root: string, save: string | null): Promise<SuperpositionRecord> {
  return parseRecord(save && (await textAtRevision(root, SUPERPOSED_FILE, save)))
}

/** Writes the record, or deletes its file when there is nothing left to tell. */
export function writeSuperposed(root: string, record: SuperpositionRecord): void {
  const isEmpty = Object.keys(record.paths).length === 0 && !record.settled?.length
  writeRecordText(root, isEmpty ? null : recordAsText(record))
}

/** The record's text as it stood before; null when there was none. */
export function writeRecordText(root: string, text: string | null): void {
  const file = join(root, SUPERPOSED_FILE)
  if (text === null) {
    rmSync(file, { force: true })
    return
  }
  mkdirSync(dirname(file), { recursive: true })
  // Saves take what lies beside the record, also what a killed process left there.
  const temporary = join(root, QUARN_DIR, `velloran-superposed.${process.pid}.tmp`)
  replaceOrOverwrite(file, text, { temporary })
}

export function emptyRecord(): SuperpositionRecord {
  return { v: 1, paths: noPaths() }
}

/** Paths come with other people's saves, so the map must take any name, "__proto__" too. */
export function noPaths<T>(): Record<string, T> {
  return Object.create(null) as Record<string, T>
}

/** Reads a record's text. Entries that are not safe are left out and remembered as refusals. */
export function parseRecord(text: string | null): SuperpositionRecord {
  const read = recordIn(text)
  if (!read) return emptyRecord()
  const { settled, ...rest } = read
  const record: SuperpositionRecord = { ...rest, v: 1, paths: noPaths() }
  const refused: RecordRefusal[] = []
  for (const [path, entry] of Object.entries(read.paths)) {
    const why = entryProblem(path, entry)
    if (why) refused.push({ path: path.slice(0, REFUSED_PATH_MAX), why })
    else record.paths[path] = entry
  }
  const keys = settledKeys(settled)
  if (keys.length > 0) record.settled = keys
  if (refused.length > 0) noteRefused(record, refused)
  return record
}

/**
 * Why an entry cannot be used, or null. The record comes with other people's saves: it may send nobody's text into the
 * engine's own folder, nor a file that isn't shared into a place where it would be.
 */
export function entryProblem(path: string, entry: unknown): string | null {
  const pathProblem = placeProblem(path)
  if (pathProblem) return `its path ${said(pathProblem)}`
  if (!isRecord(entry) || !isRecord(entry.kept) || !Array.isArray(entry.versions)) return 'it is not an entry'
  if (typeof entry.kept.save !== 'string') return 'it is not an entry'
  const keptProblem = makerProblem(entry.kept.by)
  if (keptProblem) return `its kept version's maker ${said(keptProblem)}`
  return sinceProblem(entry.since) ?? firstProblem(entry.versions)
}

function sinceProblem(since: unknown): string | null {
  if (since === undefined) return null
  if (!isRecord(since) || (since.kind !== 'deleted' && since.kind !== 'moved'))
    return 'what became of its path since is not one'
  const problem = since.movedTo === undefined ? undefined : placeProblem(since.movedTo)
  return problem ? `the place it moved to ${said(problem)}` : null
}

function firstProblem(versions: unknown[]): string | null {
  for (const version of versions) {
    if (!isRecord(version) || typeof version.save !== 'string') return 'a version of it is not one'
    const by = makerProblem(version.by)
    if (by) return `a version's maker ${said(by)}`
    const at = version.at === null || version.at === undefined ? undefined : asideProblem(version.at)
    if (at) return `a version's place ${said(at)}`
  }
  return null
}

/** A maker is one word, as a sentence would stand among words of ours. */
function makerProblem(by: unknown): string | undefined {
  return storedNameProblem(by) ?? (/\s/.test(String(by)) || plainText(by) !== by ? 'it is more than a word' : undefined)
}

function placeProblem(path: unknown): string | undefined {
  const problem = storedPathProblem(path)
  if (problem) return problem
  const isOwn = (part: string) => [QUARN_DIR, KELM_DIR].includes(part.toLowerCase())
  return String(path).split('/').some(isOwn) ? "it lies in the engine's own folder" : undefined
}

function asideProblem(place: unknown): string | undefined {
  const problem = placeProblem(place)
  if (problem) return problem
  return String(place).startsWith(`${VERSIONS_DIR}/`) ? undefined : `it lies outside ${VERSIONS_DIR}`
}

export function recordRefusals(record: SuperpositionRecord): RecordRefusal[] {
  return refusals.get(record) ?? []
}

/** The sentence for a path that the record names but that was left out as unsafe. */
export function refusedWords(record: SuperpositionRecord, path: string): string | null {
  const refusal = recordRefusals(record).find(refused => refused.path === path.slice(0, REFUSED_PATH_MAX))
  if (!refusal) return null
  return `${path} is left out of the superposition record: ${refusal.why}, so it is no safe path of the project and nothing is written or removed for it`
}

function recordIn(text: string | null): (Record<string, unknown> & { paths: Record<string, ClashEntry> }) | null {
  try {
    const read: unknown = JSON.parse(text ?? '')
    return isRecord(read) && read.v === 1 && isRecord(read.paths)
      ? (read as Record<string, unknown> & { paths: Record<string, ClashEntry> })
      : null
  } catch {
    return null
  }
}

function settledKeys(settled: unknown): string[] {
  if (!Array.isArray(settled)) return []
  return settled.filter(key => typeof key === 'string' && key.length <= SETTLED_KEY_MAX).slice(-SETTLED_KEPT)
}

function noteRefused(record: SuperpositionRecord, refused: RecordRefusal[]): void {
  refusals.set(record, refused)
  const list = refused.slice(0, 3).map(({ path, why }) => `${JSON.stringify(path)} (${why})`)
  console.warn(
    `[superposition] the record names ${refused.length} path(s) that are not safe paths of the project, left out: ${list.join('; ')}`,
  )
}

function said(problem: string): string {
  return problem.replace(/^it /, '')
}

export function recordAsText(record: SuperpositionRecord): string {
  return `${JSON.stringify(record, null, 2)}\n`
}
