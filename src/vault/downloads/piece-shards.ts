import { closeSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isHash } from '../../base/ids.ts'
import { readFields, readJsonOr } from '../../base/json-file.ts'
import { pause } from '../../base/pause.ts'
import { replaceFile } from '../../base/replace-file.ts'
import type { Piece } from '../engine/file-pieces.ts'
import { DOT, hasDot } from '../engine/vault-paths.ts'

const LOCK_STALE_MS = 30_000
const LOCK_WAIT_MS = 10_000
const LOCK_POLL_MS = 25

type FileStamp = { size: number; mtime: number }
export type IndexedFile = FileStamp & { rel: string; path: string; pieces: Piece[] }

/** The pieces whose hash begins with the same two digits, and the files on this computer that hold them. */
type Shard = {
  v: 1
  files: (FileStamp & { path: string })[]
  /** By piece hash: which file, at what offset, how long. */
  pieces: Record<string, [number, number, number]>
}

type IndexUpdated = {
  files: number
  pieces: number
  shards: number
  /** Shards that another process held: they keep their old content. */
  locked: string[]
}

/** Where the index of all copies lies, or nothing when it is switched off. */
export function pieceIndexDir(dataFolder: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  const named = env.VELLORAN_PIECE_INDEX
  if (named?.toLowerCase() === 'off') return undefined
  return named ? resolve(named) : join(dataFolder, 'piece-index')
}

/** Puts a copy's files into the index and takes others out. */
export async function updatePieceIndex(
  index: string,
  root: string,
  files: IndexedFile[],
  removed: string[],
  { waitMs = LOCK_WAIT_MS }: { waitMs?: number } = {},
): Promise<IndexUpdated> {
  mkdirSync(index, { recursive: true })
  const note = readNote(root)
  const changes = new Map<string, ShardChange>()
  const changeOf = (prefix: string): ShardChange => {
    const change = changes.get(prefix) ?? { put: [], drop: new Set() }
    changes.set(prefix, change)
    return change
  }
  for (const rel of [...removed, ...files.map(file => file.rel)])
    for (const prefix of note.get(rel) ?? []) changeOf(prefix).drop.add(fileKey(join(root, rel)))
  for (const rel of removed) note.delete(rel)
  let pieces = 0
  for (const file of files) {
    const valid = file.pieces.filter(piece => isHash(piece.hash))
    const prefixes = [...new Set(valid.map(piece => piece.hash.slice(0, 2)))]
    pieces += valid.length
    for (const prefix of prefixes) changeOf(prefix).put.push({ ...file, pieces: valid })
    note.set(file.rel, prefixes)
  }
  const locked: string[] = []
  for (const [prefix, { put, drop }] of changes) {
    await pause()
    const changed = await withShardLock(index, prefix, waitMs, () =>
      writeShard(index, prefix, changeShard(readShard(index, prefix), prefix, put, drop)),
    )
    if (!changed) locked.push(prefix)
  }
  writeNote(root, note)
  return { files: files.length, pieces, shards: changes.size - locked.length, locked }
}

type ShardChange = { put: IndexedFile[]; drop: Set<string> }

export function readShard(index: string, prefix: string): Shard {
  const shard = readJsonOr<Partial<Shard> | null>(shardFile(index, prefix), null)
  const isWhole = shard?.v === 1 && Array.isArray(shard.files) && typeof shard.pieces === 'object' && shard.pieces
  // Missing or broken, the index grows again.
  return isWhole ? (shard as Shard) : { v: 1, files: [], pieces: {} }
}

/** The shard with these files' pieces in place of all that it held of them and of the dropped ones. */
function changeShard(shard: Shard, prefix: string, put: IndexedFile[], dropKeys: Iterable<string>): Shard {
  const drop = new Set([...dropKeys, ...put.map(file => fileKey(file.path))])
  const places = new Map<string, { file: Shard['files'][number]; offset: number; length: number }>()
  for (const [hash, [at, offset, length]] of Object.entries(shard.pieces)) {
    const file = shard.files[at]
    if (file && !drop.has(fileKey(file.path))) places.set(hash, { file, offset, length })
  }
  for (const { path, size, mtime, pieces } of put)
    for (const { hash, offset, length } of pieces)
      if (hash.startsWith(prefix)) places.set(hash, { file: { path, size, mtime }, offset, length })
  const next: Shard = { v: 1, files: [], pieces: {} }
  const numbers = new Map<string, number>()
  for (const [hash, { file, offset, length }] of places) {
    const key = fileKey(file.path)
    let at = numbers.get(key)
    if (at === undefined) {
      at = next.files.push(file) - 1
      numbers.set(key, at)
    }
    next.pieces[hash] = [at, offset, length]
  }
  return next
}

/** The project paths of indexed files that no longer exist. */
export function staleInCopy(root: string): string[] {
  return [...readNote(root).keys()].filter(rel => !fileStamp(join(root, rel)))
}

/** A regular file's size and modification time, or nothing. */
export function fileStamp(path: string): FileStamp | undefined {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats?.isFile() ? { size: stats.size, mtime: Math.trunc(stats.mtimeMs) } : undefined
}

async function withShardLock(index: string, prefix: string, waitMs: number, step: () => void): Promise<boolean> {
  const lock = join(index, `${prefix}.lock`)
  const deadline = Date.now() + waitMs
  try {
    while (!takeLock(lock)) {
      if (Date.now() >= deadline) return false
      await wait(LOCK_POLL_MS)
    }
  } catch {
    return false
  }
  try {
    step()
    return true
  } catch {
    return false
  } finally {
    rmSync(lock, { force: true })
  }
}

/** False while another process holds it; throws when it cannot be made at all. */
function takeLock(lock: string): boolean {
  try {
    closeSync(openSync(lock, 'wx'))
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    const held = statSync(lock, { throwIfNoEntry: false })
    if (held && Date.now() - held.mtimeMs > LOCK_STALE_MS) rmSync(lock, { force: true })
    return false
  }
}

function writeShard(index: string, prefix: string, shard: Shard): void {
  const file = shardFile(index, prefix)
  if (shard.files.length === 0) rmSync(file, { force: true })
  else replaceFile(file, JSON.stringify(shard), { flush: false })
}

function shardFile(index: string, prefix: string): string {
  return join(index, `${prefix}.json`)
}

function fileKey(path: string): string {
  const absolute = resolve(path)
  return process.platform === 'win32' ? absolute.toLowerCase() : absolute
}

/** Which shards hold the pieces of each indexed file of a copy. */
function readNote(root: string): Map<string, string[]> {
  const entries = Object.entries(readFields(pieceIndexNote(root)))
  return new Map(entries.filter((entry): entry is [string, string[]] => Array.isArray(entry[1])))
}

function writeNote(root: string, note: Map<string, string[]>): void {
  if (!hasDot(root)) return
  try {
    replaceFile(pieceIndexNote(root), JSON.stringify(Object.fromEntries(note)), { flush: false })
  } catch {
    // The files are indexed again when they change.
  }
}

function pieceIndexNote(root: string): string {
  return join(root, DOT, 'velloran-pieces.json')
}
