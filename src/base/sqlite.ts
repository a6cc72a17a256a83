import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type Database from 'better-sqlite3-multiple-ciphers'

/**
 * The same package twice. The newer has one built form for each system, which serves whatever speaks Node-API 10: newer
 * Node.js, and Electron. Node.js 20 would crash on it, and has the older one, which is made for each Node.js; elsewhere that
 * one may be missing, for want of a compiler.
 */
const isForAll = Number(process.versions.napi) >= 10

let found: { Sqlite: typeof Database; native: string } | undefined

/** Opens a database, or makes it. */
export function openSqlite(file: string | Buffer, options: Database.Options = {}): Database.Database {
  found ??= findSqlite()
  return new found.Sqlite(file, { ...options, nativeBinding: found.native })
}

/** The native part is named, so that it is not searched for, which takes a good part of a short run. */
function findSqlite() {
  const load = createRequire(import.meta.url)
  return isForAll
    ? { Sqlite: load('better-sqlite3-node-api'), native: builtPart() }
    : { Sqlite: load('better-sqlite3-multiple-ciphers'), native: compiledPart() }
}

function compiledPart(): string {
  try {
    return createRequire(import.meta.url).resolve('better-sqlite3-multiple-ciphers/build/Release/better_sqlite3.node')
  } catch {
    throw new Error('what Velloran needs for databases could not be built for this Node.js: install Node.js 22 or 24')
  }
}

function builtPart(): string {
  const folder = dirname(createRequire(import.meta.url).resolve('better-sqlite3-node-api/package.json'))
  const system = hasMusl() ? 'linuxmusl' : process.platform
  return join(folder, 'prebuilds', `${system}-${process.arch}.node`)
}

/** Some Linux systems have another library of the language C. Node.js takes long to tell with which one it was built. */
function hasMusl(): boolean {
  if (process.platform !== 'linux' || !existsSync('/etc/alpine-release')) return false
  const { header } = process.report.getReport() as { header: { glibcVersionRuntime?: string } }
  return !header.glibcVersionRuntime
}
