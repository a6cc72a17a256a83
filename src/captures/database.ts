/*
 * Holds one encrypted SQLite connection for the whole process: openVault makes it, getDb hands it
 * out, closeVault drops it. Opening goes from folder and key through cipher settings, a trial read
 * and tuning to the migrations, and the connection is shared only once all of that has succeeded.
 * The master key must be held beforehand, since getOrCreateMasterKey throws without it.
 */
import { mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type Database from 'better-sqlite3-multiple-ciphers'
import { openSqlite } from '../base/sqlite.ts'
import { identity } from '../install/install-identity.ts'
import { getOrCreateMasterKey } from './library-key.ts'

/**
 * Run in list order and remembered by version. An edit to a step that a library has already
 * applied never reaches that library, so a schema change needs a new entry with an unused number.
 */
const MIGRATIONS = [
  {
    version: 1,
    description: 'Initial schema: captures',
    sql: `
      create table if not exists schema_version (version integer primary key, applied_at integer not null);
      create table if not exists captures (
        id integer primary key autoincrement,
        uuid text not null unique,
        type text not null,
        created_at integer not null,
        thumbnail blob,
        blob_path text,
        width integer,
        height integer,
        color_hex text,
        palette_json text,
        annotations text,
        pinned integer not null default 0,
        label text,
        source_app text
      );
      create index if not exists idx_captures_created on captures (created_at);
      create index if not exists idx_captures_type_created on captures (type, created_at);
      create index if not exists idx_captures_pinned_created on captures (pinned, created_at);`,
  },
  {
    version: 2,
    description: 'What was deleted lately',
    sql: 'create table if not exists binned as select *, 0 as binned_at from captures where 0;',
  },
]

let database: Database.Database | undefined
let own: string | undefined

export function getDb(): Database.Database {
  if (!database) throw new Error('[vault] getDb() called before openVault().')
  return database
}

/** Opens the library, or makes it. Throws while its key is not there, and when that is another one. */
export function openVault(): void {
  if (database) return
  const { blobsDir, dbFile } = vaultPaths()
  mkdirSync(blobsDir, { recursive: true })
  const key = getOrCreateMasterKey().toString('hex')
  const opened = openSqlite(dbFile)
  try {
    // The cipher and its legacy format are chosen before the key is set, and the key before
    // anything reads the file. The x'...' form hands over the hex digits as raw key bytes, not as
    // a passphrase.
    opened.pragma(`cipher = 'sqlcipher'`)
    opened.pragma('legacy = 4')
    opened.pragma(`key = "x'${key}'"`)
    // Setting a key does not check it; a wrong one shows only when the file is read.
    readFirst(opened)
    opened.pragma('journal_mode = wal')
    // A capture that was stored is there after a power cut, too.
    opened.pragma('synchronous = full')
    opened.pragma('foreign_keys = on')
    opened.pragma('busy_timeout = 5000')
    opened.pragma('wal_autocheckpoint = 1000')
    opened.pragma('cache_size = -65536')
    opened.pragma('mmap_size = 268435456')
    migrate(opened)
  } catch (error) {
    opened.close()
    throw error
  }
  database = opened
}

export function closeVault(): void {
  const closing = database
  // Cleared first, so getDb throws from here on. Each step below has its own try, so a failed
  // checkpoint does not keep the connection from being closed.
  database = undefined
  for (const step of [() => closing?.pragma('wal_checkpoint(passive)'), () => closing?.close()]) {
    try {
      step()
    } catch {}
  }
}

/** Where the library lies, on Windows the same for everybody on the computer. */
export function vaultPaths(): { vaultDir: string; blobsDir: string; binDir: string; dbFile: string } {
  const vaultDir = own ?? `C:\\ProgramData\\${identity().knowledgeData}\\vault`
  const at = (name: string) => join(vaultDir, name)
  return { vaultDir, blobsDir: at('blobs'), binDir: at('bin'), dbFile: at('vault.db') }
}

export function setVaultDirForTests(folder: string | undefined): void {
  own = folder
}

export function getDbFileBytes(): number {
  // 0 while there is no file yet; the write-ahead log beside it is not counted.
  return statSync(vaultPaths().dbFile, { throwIfNoEntry: false })?.size ?? 0
}

function readFirst(opened: Database.Database): void {
  try {
    opened.prepare('select count(*) from sqlite_master').get()
  } catch (error) {
    const why = 'likely the key file was regenerated without migrating the DB'
    const original = (error as Error).message
    throw new Error(`[vault] failed to open vault.db with master key: ${why}. Original error: ${original}`)
  }
}

function migrate(opened: Database.Database): void {
  // The first migration makes schema_version itself, so a new file has no versions to read.
  const isNew = !opened.prepare(`select 1 from sqlite_master where name = 'schema_version'`).get()
  const applied = isNew ? [] : opened.prepare('select version from schema_version').pluck().all()
  for (const { version, description, sql } of MIGRATIONS) {
    if (applied.includes(version)) continue
    // The change and its version row commit together; if either fails, both are undone and the
    // error ends the opening.
    opened.transaction(() => {
      opened.exec(sql)
      opened.prepare('insert into schema_version values (?, ?)').run(version, Date.now())
    })()
    console.log(`[vault] applied migration v${version}: ${description}`)
  }
}
