import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createRequire, Module } from 'node:module'
import { basename, dirname, join } from 'node:path'
import { cachedDataVersionTag } from 'node:v8'
import { constants, Script } from 'node:vm'
import { isOnlyOurs } from '../src/base/files-and-folders.ts'
import { replaceFile } from '../src/base/replace-file.ts'
import { isRecent } from '../src/base/times.ts'
import { vaultHost } from '../src/install/vault-host.ts'

/**
 * What the platform compiled of each program at its first start, behind a hash: to compile it takes longer than most commands
 * do. Each version of the platform, started with other options or not, needs its own.
 */
const folder = () => join(vaultHost().userDataDir(), 'compiled')
const HASH_BYTES = 32
/** After this long all of it is made anew, as some is of versions that are gone. */
const KEPT_MS = 30 * 86_400_000

/**
 * Whoever acts as the system's own user may have the folder of somebody else, who is to run nothing as that user, and to
 * have nothing written or removed by them where a link leads.
 */
const mayKeep = () => isOnlyOurs(vaultHost().userDataDir())

/** Parts of the platform that take up to two milliseconds to load each, and that most commands never come to use. */
const SELDOM_USED = new Set(['node:child_process', 'node:fs/promises', 'node:readline', 'node:worker_threads'])

/** Runs a program that consists of one file of the older module form. */
export function loadProgram(file: string): void {
  const kept = join(folder(), `${basename(file)}-${cachedDataVersionTag()}`)
  const source = readFileSync(file)
  const isKept = mayKeep()
  const cachedData = isKept ? readCompiled(kept, source) : undefined
  const importModuleDynamically = constants.USE_MAIN_CONTEXT_DEFAULT_LOADER
  const text = Module.wrap(source.toString())
  const script = new Script(text, { filename: file, cachedData, importModuleDynamically })
  // At the end, as functions are compiled when they are first called.
  if (isKept && (!cachedData || script.cachedDataRejected))
    process.once('exit', () => keepCompiled(kept, source, script))
  const module = { exports: {} }
  script.runInThisContext()(module.exports, requireFor(file), module, file, dirname(file))
}

/** Loads what is seldom used once something of it is asked for. */
function requireFor(file: string) {
  const load = createRequire(file)
  const later = (name: string) =>
    new Proxy({}, { get: (_, part) => load(name)[part], ownKeys: () => Reflect.ownKeys(load(name)) })
  return (name: string) => (SELDOM_USED.has(name) ? later(name) : load(name))
}

function readCompiled(kept: string, source: Buffer): Buffer | undefined {
  try {
    const bytes = readFileSync(kept)
    const compiled = bytes.subarray(HASH_BYTES)
    return hashOf(source, compiled).equals(bytes.subarray(0, HASH_BYTES)) ? compiled : undefined
  } catch {
    return undefined
  }
}

function keepCompiled(kept: string, source: Buffer, script: Script): void {
  try {
    const compiled = script.createCachedData()
    mkdirSync(dirname(kept), { recursive: true })
    replaceFile(kept, Buffer.concat([hashOf(source, compiled), compiled]), { flush: false })
    for (const name of readdirSync(folder())) {
      const place = join(folder(), name)
      if (!isRecent(statSync(place).mtimeMs, KEPT_MS)) rmSync(place, { recursive: true, force: true })
    }
  } catch {
    // Without it the next start takes as long as this one.
  }
}

/** The platform itself looks neither for another text of the same length nor for damage, and would run either. */
function hashOf(source: Buffer, compiled: Buffer): Buffer {
  return createHash('sha256').update(source).update(compiled).digest()
}
