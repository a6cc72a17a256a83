import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readRegularFile } from '../../src/base/files-and-folders.ts'
import { replaceFile } from '../../src/base/replace-file.ts'
import { savedPlace } from '../../src/base/stored-path.ts'
import { remotesInConfig } from '../../src/vault/rules/engine-config.ts'
import { atomically, closeStore, fact, openDatabase, openStore, type Store, setFact } from '../store/database.ts'
import { type DiskNames, namesOfDisk } from './disk/disk-names.ts'
import type { SeenFolder } from './disk/seen.ts'
import { damagedStore, Failure } from './output/failure.ts'

export const DOT = '.quarn'

/** A copy of a project on this disk, opened for one run. */
export type Copy = {
  folder: string
  dot: string
  repository: string
  store: Store
  diskNames: DiskNames | undefined
  /** Whether the disk tells which files can be run; known once a run has tried it. */
  keepsMarks?: boolean
  /** Content that the vault did not have either when this run asked for it. */
  lost?: Set<string>
  ready?: ReadyFiles
}

/**
 * Files of a new copy that were written beside its folder while their content arrived, by several threads. Folders of them
 * are then moved into place whole: a copy of very many small files spends most of its time on writing them.
 */
export type ReadyFiles = { folders: Map<string, SeenFolder> }

/** What a copy knows of its working files. A change needs another version. */
const VERSION = 6
const TABLES = `
  create table if not exists staged (path text primary key, hash text, size integer, id text, executable integer, merged integer not null) without rowid;
  create table if not exists changed (path text primary key) without rowid;
  create table if not exists seen (folder text primary key, files text not null) without rowid;
  create table if not exists still (folder text primary key, print text not null) without rowid;
  create table if not exists clash (path text primary key, base text, mine text, theirs text, lifted integer not null default 0) without rowid;
  create table if not exists undo (path text primary key, hash text, executable integer, becomes text) without rowid;
  create table if not exists left_out (path text primary key, shows text) without rowid;
`

export function openCopy(folder: string, open = openStore): Copy {
  const dot = join(folder, DOT)
  if (!existsSync(join(dot, 'id'))) throw new Failure(`there is no repository in ${folder}`)
  const store = open(ownFile(dot, 'store.db'), TABLES, VERSION)
  try {
    if (changesItself(store)) throw damagedStore()
    mendSmallFiles(dot, store)
    const repository = readRegularFile(join(dot, 'id')).subarray(0, ID_BYTES).toString('hex')
    return { folder, dot, repository, store, diskNames: namesOfDisk(dot) }
  } catch (error) {
    closeStore(store)
    throw error
  }
}

/** The small files beside the store, and the facts by which it knows what they hold. */
const SMALL_FILES = { id: 'repository', view: 'view' }

const ID_BYTES = 16

/** A power cut may leave a small file empty or full of zeros, and whoever copies the folder may stop within one. */
function mendSmallFiles(dot: string, store: Store): void {
  for (const [name, known] of Object.entries(SMALL_FILES)) {
    const file = join(dot, name)
    // An empty view is one that takes in everything.
    const isCut = ({ length }: Buffer) => name === 'id' && length < ID_BYTES
    const isZeros = (bytes: Buffer) => bytes.length > 0 && bytes.every(byte => byte === 0)
    const bytes = existsSync(file) ? readRegularFile(file) : undefined
    if (!bytes || !(isCut(bytes) || isZeros(bytes))) continue
    const text = fact(store, known)
    if (text === undefined) throw new Failure(`${file} is damaged, and nothing tells what it held`)
    replaceFile(file, name === 'id' ? Buffer.from(text, 'hex') : text)
  }
}

/** A new copy's vault, view and first state. */
type Beginning = { remote: string | undefined; view?: string | undefined; state: (copy: Copy) => void }

/** Makes a folder a copy. It is one at a stroke: a run cut short before leaves nothing that looks like one. */
export function layCopy(folder: string, repository: string, beginning: Beginning): Copy {
  const dot = join(folder, '.kelm')
  rmSync(dot, { recursive: true, force: true })
  try {
    layIn(dot, folder, repository, beginning)
    renameSync(dot, join(folder, DOT))
  } catch (error) {
    rmSync(dot, { recursive: true, force: true })
    throw error
  }
  return openCopy(folder)
}

function layIn(dot: string, folder: string, repository: string, { remote, view, state }: Beginning): void {
  mkdirSync(dot, { recursive: true })
  if (remote !== undefined) replaceFile(join(dot, 'config.toml'), `remote_url = ${JSON.stringify(remote)}\n`)
  if (view !== undefined) replaceFile(join(dot, 'view'), view)
  replaceFile(join(dot, 'id'), Buffer.from(repository, 'hex'))
  const copy = {
    folder,
    dot,
    repository,
    store: openStore(ownFile(dot, 'store.db'), TABLES, VERSION),
    diskNames: undefined,
  }
  try {
    atomically(copy.store, () => {
      setFact(copy.store, 'view', view ?? '')
      state(copy)
    })
  } finally {
    closeCopy(copy)
  }
}

/** Whether somebody gave the store rules of its own: by those a private key would stay in a save that was to leave it out. */
function changesItself({ database }: Store): boolean {
  const rules = "select 1 from sqlite_schema where type in ('trigger', 'view') or sql like 'create virtual%'"
  return database.prepare(rules).get() !== undefined
}

/** Empties the store of all but the history and the copy's place in it. */
export function keepHistoryAlone({ store: { database } }: Copy): void {
  for (const [, table] of TABLES.matchAll(/exists (\w+)/g)) database.exec(`drop table if exists ${table}`)
  database.exec(TABLES)
  database.exec("delete from fact where name not in ('branch', 'save', 'view')")
}

export function closeCopy(copy: Copy): void {
  closeStore(copy.store)
}

/** A database of the copy. In a folder that somebody sent, a link here could lead to another project's, or to any other. */
function ownFile(dot: string, name: string): string {
  return savedPlace(dot, name)
}

/** The vault that this copy belongs to. */
export function remoteUrl(copy: Copy): string | undefined {
  try {
    return remotesInConfig(readRegularFile(join(copy.dot, 'config.toml')).toString())?.[0]
  } catch {
    return undefined
  }
}

type Lock = { release(): void }

/**
 * Runs that change the working files or what is staged take turns. The lock belongs to the process: the system
 * releases it when the process dies.
 */
export async function lockCopy(copy: Copy): Promise<Lock> {
  for (let wait = 2; ; wait = Math.min(wait * 2, 100)) {
    const lock = tryLockCopy(copy)
    if (lock) return lock
    await new Promise(resolve => setTimeout(resolve, wait))
  }
}

export function tryLockCopy(copy: Copy): Lock | undefined {
  const database = openDatabase(ownFile(copy.dot, 'lock'), 0)
  try {
    database.exec('begin exclusive')
    return { release: () => database.close() }
  } catch (error) {
    database.close()
    if (String((error as { code?: string }).code).startsWith('SQLITE_BUSY')) return undefined
    throw error
  }
}

/** Gives the copy another repository's id. */
export function replaceIdFile(copy: Copy, repository: string): void {
  replaceFile(join(copy.dot, 'id'), Buffer.from(repository, 'hex'))
}
