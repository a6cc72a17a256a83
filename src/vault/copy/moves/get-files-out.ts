import { copyFileSync, existsSync, renameSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { sameBytes } from '../../../base/file-sha256.ts'
import { dropEmptyFolders, statAt } from '../../../base/files-and-folders.ts'
import { fewAtATime } from '../../../base/pause.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { firstFew } from '../../../base/texts.ts'
import { isInFolder } from '../../../install/path-key.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import type { DiffRow } from '../../history/diff-cache.ts'
import { treeLevel } from '../../history/files-at-saves/files-in-cloud.ts'
import { leftOutHere, readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { noSaveWords, saveAt, saveSignature } from '../../history/save-named.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { walkFiles } from '../../never-share/local-walk.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { QUARN_DIR, SUPERPOSED_FILE, VERSIONS_DIR } from '../../rules/own-folders.ts'
import { isWithin, pathInProject } from '../../rules/path-in-project.ts'
import { besideNameFor, numberedSibling } from '../clashes/beside/free-names.ts'
import { emptyRecord, parseRecord, type SuperpositionRecord } from '../clashes/beside/superposition-record.ts'
import { type FileAt, fileAt, textAtRevision } from '../files/file-at.ts'
import { savedHashes } from '../files/file-hashes.ts'
import { withScratch } from '../files/scratch.ts'
import { deletedHere } from '../files/unsaved-edits.ts'

const FILES_AT_ONCE = 4

type GetFilesOptions = {
  /** A save as a person names it; the copy's current one when absent. */
  save?: string
  /** Files and folders of the project. */
  only: readonly string[]
  /** The folder to write into; one in the person's downloads when absent. */
  to?: string
  /** Write every kept version of a file in superposition. */
  versions?: boolean
}

type FilesGot =
  | { ok: true; to: string; save?: number; signature: string; files: string[]; versions: string[]; absent: string[] }
  | {
      ok: false
      error: string
      code?: 'nothing_named' | 'bad_path' | 'no_save' | 'inside_project' | 'not_in_save'
      to?: string
      save?: number
      signature?: string
      files?: string[]
      versions?: string[]
      absent?: string[]
      failed?: string[]
    }

/** Writes files and folders of a save into a folder outside the project, which stays as it is. */
export async function getFiles(folder: string, options: GetFilesOptions): Promise<FilesGot> {
  const root = resolve(folder)
  const names = [...new Set(options.only.map(path => pathInProject(path)).filter(path => path !== '' && path !== '.'))]
  const given = options.to?.trim() ? resolve(options.to) : undefined
  const base = given ?? join(homedir(), 'Downloads', 'Velloran', basename(root))
  const refusal = refusalOf(root, names, base)
  if (refusal) return refusal
  const signature = options.save
    ? await saveSignature(root, options.save)
    : (await readPositionNow(root))?.revision.toLowerCase()
  if (!signature) return noSave(root, options.save)
  const save = (await saveAt(root, signature))?.version
  const shown = save ? String(save) : signature.slice(0, 8)
  const to = given ?? freeFolder(join(base, `#${shown}`))
  const existed = existsSync(to)

  const named = await filesNamed(root, signature, names)
  if (!named.ok) return named
  const record = options.versions ? parseRecord(await textAtRevision(root, SUPERPOSED_FILE, signature)) : emptyRecord()
  const paths = options.versions ? named.paths.filter(path => !path.startsWith(`${VERSIONS_DIR}/`)) : named.paths
  const wanted = plan(to, paths, record)
  // The project may lie below the destination, where a folder of the save has its name.
  const inProject = wanted.map(({ name }) => join(to, name)).find(place => isInFolder(place, root))
  if (inProject) return insideProject(root, inProject)
  const got = await writeAll(root, signature, to, wanted, named.single)

  const { failed, ...written } = got
  const about = { save, signature }
  if (failed.length > 0) return { ok: false, error: failureWords(to, got), to, ...about, ...got }
  if (got.files.length + got.versions.length > 0) return { ok: true, to, ...about, ...written }
  if (!existed) for (const { name } of wanted) dropEmptyFolders(dirname(to), dirname(join(to, name)))
  const error = `save ${shown} holds none of ${names.join(', ')}`
  return { ok: false, code: 'not_in_save', error, absent: got.absent, ...about }
}

function refusalOf(root: string, names: string[], to: string): FilesGot | undefined {
  if (names.length === 0) {
    const error = 'which files? Name the files or folders to get out (a whole save as one file is `archive`)'
    return { ok: false, code: 'nothing_named', error }
  }
  if (names.some(path => path.split('/').includes('..')))
    return { ok: false, code: 'bad_path', error: 'a path inside the project, please: no ..' }
  return isInFolder(to, root) ? insideProject(root, to) : undefined
}

function insideProject(root: string, place: string): FilesGot {
  const error = `${place} is inside ${basename(root)}: get files out writes outside the project, so the project stays as it is`
  return { ok: false, code: 'inside_project', error }
}

function noSave(root: string, save: string | undefined): FilesGot {
  const error = save ? noSaveWords(root, save) : UNREAD_POSITION
  return { ok: false, code: 'no_save', error }
}

function failureWords(to: string, { files, failed }: Written): string {
  const others = files.length === 1 ? `; 1 other file is in ${to}` : `; ${files.length} other files are in ${to}`
  return `could not get ${firstFew(failed)} out of that save${files.length > 0 ? others : ''}`
}

function freeFolder(folder: string): string {
  let free = folder
  for (let n = 2; existsSync(free); n++) free = `${folder} (${n})`
  return free
}

/** One file to write: a path of the save, and the name it gets in the destination. */
type Wanted = { path: string; name: string; version?: true }

/** Names every file. Versions of a file in superposition lie side by side, each under its maker's name. */
function plan(to: string, paths: string[], record: SuperpositionRecord): Wanted[] {
  const taken = new Set(paths.filter(path => !record.paths[path]).map(path => path.toLowerCase()))
  const free = (name: string) => {
    const isTaken = taken.has(name.toLowerCase()) || existsSync(join(to, name))
    const chosen = isTaken ? numberedSibling(to, name, taken) : name
    taken.add(chosen.toLowerCase())
    return chosen
  }
  return paths.flatMap(path => {
    const entry = record.paths[path]
    if (!entry) return [{ path, name: path }]
    const kept = besideNameFor(to, path, entry.kept.by, [], taken)
    taken.add(kept.toLowerCase())
    const folder = path.slice(0, path.lastIndexOf('/') + 1)
    const others = entry.versions.flatMap(({ at }) =>
      at ? [{ path: at, name: free(folder + at.slice(at.lastIndexOf('/') + 1)), version: true as const }] : [],
    )
    return [{ path, name: kept }, ...others]
  })
}

type Written = { files: string[]; versions: string[]; absent: string[]; failed: string[] }

async function writeAll(
  root: string,
  save: string,
  to: string,
  wanted: Wanted[],
  single: ReadonlySet<string>,
): Promise<Written> {
  const results = await fewAtATime(wanted, FILES_AT_ONCE, ({ path, name }) => writeOne(root, save, path, to, name))
  const ended = (result: FileAt, isVersion: boolean) =>
    wanted.filter((one, at) => results[at] === result && (one.version === true) === isVersion)
  return {
    files: ended('written', false).map(({ path }) => path),
    versions: ended('written', true).map(({ name }) => name),
    absent: ended('absent', false).flatMap(({ path }) => (single.has(path) ? [path] : [])),
    failed: [...ended('failed', false), ...ended('failed', true), ...ended('absent', true)].map(({ path }) => path),
  }
}

/** What lies at the place already with other content may be the person's only copy: it gets a number, and stays. */
async function writeOne(root: string, save: string, path: string, to: string, name: string): Promise<FileAt> {
  try {
    const target = savedPlace(to, name)
    if (!existsSync(target)) return await readFrom(root, save, path, target)
    return await withScratch(root, 'get', async scratch => {
      const read = await readFrom(root, save, path, scratch)
      if (read === 'written' && !sameBytes(scratch, target)) {
        renameSync(target, join(to, numberedSibling(to, name, new Set())))
        copyFileSync(scratch, target)
      }
      return read
    })
  } catch (error) {
    console.warn(`[get] ${path} was not written to ${to}: ${(error as Error).message}`)
    return 'failed'
  }
}

async function readFrom(root: string, save: string, path: string, target: string): Promise<FileAt> {
  const read = await fileAt(root, path, save, target)
  return read === 'failed' && isPublished(root) ? fileAt(root, path, save, target, { online: true }) : read
}

type FilesNamed =
  | {
      ok: true
      /** Sorted. */
      paths: string[]
      /** The names that mean one file, whether the save has it or not. */
      single: ReadonlySet<string>
    }
  | { ok: false; error: string }

/** The files of a save that names of files and folders mean. */
async function filesNamed(root: string, save: string, names: readonly string[]): Promise<FilesNamed> {
  const here = (await readPositionNow(root))?.revision.toLowerCase()
  const diff = here && here !== save ? await versionDiffQuiet(root, here, save) : { ok: true as const, files: [] }
  if (!diff.ok) return { ok: false, error: diff.error || 'could not read what that save holds' }
  const gone = new Set(diff.files.flatMap(placeLeft))
  const missingHere = [...(await deletedHere(root)), ...(await leftOutHere(root)).map(({ path }) => path)]
  const leftOut = leftOutLister(root, save)
  const single = new Set<string>()
  const inFolders = new Set<string>()
  for (const name of names) {
    const isIn = (path: string) => isWithin(path, name)
    const coming = diff.files.filter(({ change, path }) => change !== 'D' && isIn(path)).map(({ path }) => path)
    const isFolder = statAt(join(root, name))?.isDirectory() === true
    const elsewhere = await leftOut(name)
    const missing = missingHere.filter(isIn)
    if (!isFolder && ![...elsewhere, ...coming, ...missing].some(path => path !== name)) {
      single.add(name)
      continue
    }
    const onDisk = isFolder ? walkFiles(root, name, isEnginesOwn) : []
    const held = [...onDisk, ...missing].filter(path => !gone.has(path))
    for (const path of [...held, ...coming, ...elsewhere]) inFolders.add(path)
  }
  return { ok: true, paths: [...new Set([...single, ...(await heldBy(root, save, [...inFolders]))])].sort(), single }
}

function isEnginesOwn(path: string, isFolder: boolean): boolean {
  return isFolder && basename(path) === QUARN_DIR
}

/** Where a row's file no longer lies in the other save. */
function placeLeft({ change, path, fromPath }: DiffRow): string[] {
  return change === 'D' ? [path] : fromPath ? [fromPath] : []
}

/** Lists what the save holds in a folder when the copy does not take in all of it: only the vault can tell. */
function leftOutLister(root: string, save: string): (folder: string) => Promise<string[]> {
  const repository = isPublished(root) && viewRulesOf(root).mode !== 'whole' ? repoIdAt(root) : null
  const list = async (folder: string): Promise<string[]> => {
    const nodes = repository ? await treeLevel(route => vaultGet(repository, route), save, folder) : null
    const below = (nodes ?? []).filter(({ path }) => path.startsWith(`${folder}/`))
    const files = below.map(({ path, kind }) => (kind === 'dir' ? list(path) : [path]))
    return (await Promise.all(files)).flat()
  }
  return list
}

/** A folder may hold very many files that no save has: one look at the save spares a run for each. */
async function heldBy(root: string, save: string, paths: string[]): Promise<string[]> {
  const held = paths.length > 0 ? await savedHashes(root, save, paths) : undefined
  return held ? paths.filter(path => held.has(path)) : paths
}
