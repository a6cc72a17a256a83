import { accessSync, constants, existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type Database from 'better-sqlite3-multiple-ciphers'
import { openSqlite } from '../../src/base/sqlite.ts'

/**
 * One store: saves, their file lists and the content of files, in one SQLite database. Its journal lets readers go on
 * beside a writer, and a killed writer leaves the last state that was whole. README.md tells what each table holds.
 */
export type Store = {
  file: string
  database: Database.Database
  statements: Map<string, Database.Statement>
}

const TABLES = `
  create table if not exists piece (hash text not null, part integer not null, bytes blob not null, size integer, primary key (hash, part));
  create table if not exists slice (hash text primary key, bytes blob not null, size integer);
  create table if not exists cut (hash text primary key, slices blob not null);
  create table if not exists list (hash text primary key, entries text not null, size integer, base text);
  create table if not exists save (
    id text not null, number integer not null, parent text, other text, branch text not null, files text not null,
    record text not null, primary key (number, id)
  ) without rowid;
  create unique index if not exists save_by_id on save (id, parent, other);
  create table if not exists branch (
    id text primary key, name text not null, latest text, start_branch text, start_save text,
    gone integer not null default 0, remote text
  ) without rowid;
  create table if not exists erased (hash text not null, context text not null, path text not null, primary key (hash, context)) without rowid;
  create table if not exists fact (name text primary key, value text not null) without rowid;
`

export function openDatabase(file: string | Buffer, timeout: number): Database.Database {
  // Stores have a journal of another kind. This one would be of somebody's making, and can have SQLite delete any file.
  if (typeof file === 'string') {
    rmSync(`${file}-journal`, { force: true })
    shareAsOthers(file)
  }
  return openSqlite(file, { timeout })
}

/**
 * People who share a folder may write each other's files in it. SQLite makes its own for one person alone; and beside one
 * that somebody may only read, it makes a journal of theirs, which locks out whoever has the store.
 */
function shareAsOthers(file: string): void {
  try {
    accessSync(file, constants.W_OK)
  } catch (error) {
    const isNew = (error as NodeJS.ErrnoException).code === 'ENOENT'
    if (isNew && existsSync(dirname(file))) writeFileSync(file, '', { flag: 'a' })
    else if (!isNew && !existsSync(`${file}-shm`))
      throw Object.assign(new Error(`${file} can only be read`), { code: 'SQLITE_READONLY' })
  }
}

/** How long a writer waits for another one; writers hold the database for moments only. */
const WAIT_MS = 120_000

/** Opens the store in this file, or makes it; `tables` are those that one side has beyond the shared ones. */
export function openStore(file: string, tables = '', version = 3): Store {
  const database = openDatabase(file, WAIT_MS)
  const store: Store = { file, database, statements: new Map() }
  try {
    if (Number(database.pragma('user_version', { simple: true })) < version) {
      database.pragma('page_size = 8192')
      database.pragma('journal_mode = wal')
      atomically(store, () => {
        makeTables(database, tables)
        database.pragma(`user_version = ${version}`)
      })
    }
    // Without a flush at each commit: the journal keeps the order, and `flushed` asks for one where a save depends on it.
    database.pragma('synchronous = normal')
    database.pragma('wal_autocheckpoint = 8000')
    // What finds content in a large project takes some megabytes, which the usual 2 MB would read again and again.
    database.pragma('cache_size = -65536')
    return store
  } catch (error) {
    database.close()
    throw error
  }
}

/** Makes the tables that are not there, and gives older ones the columns that came later. */
function makeTables(database: Database.Database, tables: string): void {
  database.exec(TABLES + tables)
  for (const [table, column, type] of LATER_COLUMNS) {
    const columns = database.prepare('select name from pragma_table_info(?)').pluck().all(table)
    if (columns.length > 0 && !columns.includes(column))
      database.exec(`alter table ${table} add column ${column} ${type}`)
  }
}

const LATER_COLUMNS = [
  ['piece', 'size', 'integer'],
  ['list', 'size', 'integer'],
  ['list', 'base', 'text'],
  ['left_out', 'shows', 'text'],
]

/**
 * Opens a store to read it, also where nothing can be written, on a full disk or one that can only be read: SQLite itself
 * would need room beside the store.
 */
export function openToRead(file: string, tables = '', version = 3): Store {
  try {
    return openStore(file, tables, version)
  } catch (error) {
    const journal = statSync(`${file}-wal`, { throwIfNoEntry: false })?.size ?? 0
    const isWhole = journal === 0 && statSync(file).size <= MOST_IN_MEMORY
    if (!isWriteRefused(error) || !isWhole) throw error
    const bytes = readFileSync(file)
    // As a store without a journal.
    bytes.fill(1, 18, 20)
    const database = openDatabase(bytes, 0)
    makeTables(database, tables)
    database.pragma('query_only = on')
    return { file, database, statements: new Map() }
  }
}

const MOST_IN_MEMORY = 1024 * 1024 * 1024

/** Whether the disk is full, or lets nobody write. */
function isWriteRefused(error: unknown): boolean {
  return /^SQLITE_(?:CANTOPEN|READONLY|FULL|IOERR_SHM)/.test(String((error as { code?: string }).code))
}

/** Makes the indexes anew when the disk has damaged one: what they lead to is mostly whole. Answers whether that may help. */
export function mendIndexes({ database }: Store, error: unknown): boolean {
  if (!String((error as { code?: string }).code).startsWith('SQLITE_CORRUPT')) return false
  try {
    database.exec('reindex')
    return true
  } catch {
    return false
  }
}

export function closeStore(store: Store): void {
  store.database.close()
}

/** The statement of this text, prepared once. */
export function sql<Row = Record<string, unknown>>(store: Store, text: string): Database.Statement<unknown[], Row> {
  let statement = store.statements.get(text)
  if (!statement) {
    statement = store.database.prepare(text)
    store.statements.set(text, statement)
  }
  return statement as Database.Statement<unknown[], Row>
}

/** Does all of the work or none of it. A call within another one joins it. */
export function atomically<T>(store: Store, work: () => T): T {
  const { database } = store
  if (database.inTransaction) return work()
  database.exec('begin immediate')
  try {
    const done = work()
    database.exec('commit')
    return done
  } finally {
    if (database.inTransaction) database.exec('rollback')
  }
}

/** For notes that only spare later runs some work: a run that reads leaves them out rather than wait, or fail. */
export function whenFree(store: Store, work: () => void): void {
  store.database.pragma('busy_timeout = 0')
  try {
    atomically(store, work)
  } catch (error) {
    if (!String((error as { code?: string }).code).startsWith('SQLITE_')) throw error
  } finally {
    store.database.pragma(`busy_timeout = ${WAIT_MS}`)
  }
}

/** As `atomically`, and on the disk itself when it returns. */
export function flushed<T>(store: Store, work: () => T): T {
  if (store.database.inTransaction) return work()
  store.database.pragma('synchronous = full')
  try {
    return atomically(store, work)
  } finally {
    store.database.pragma('synchronous = normal')
  }
}

export function fact(store: Store, name: string): string | undefined {
  return sql<{ value: string }>(store, 'select value from fact where name = ?').get(name)?.value
}

export function setFact(store: Store, name: string, value: string | undefined): void {
  if (value === undefined) sql(store, 'delete from fact where name = ?').run(name)
  else
    sql(store, 'insert into fact values (?, ?) on conflict (name) do update set value = excluded.value').run(
      name,
      value,
    )
}
