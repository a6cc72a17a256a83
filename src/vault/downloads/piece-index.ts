import { closeSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isHash } from '../../base/ids.ts'
import { readFields, readJsonOr } from '../../base/json-file.ts'
import { pause } from '../../base/pause.ts'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { pathKey } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import type { EngineRun } from '../engine/engine-run.ts'
import { insideDesktop } from '../engine/environment-switches.ts'
import { filePieces, type Piece } from '../engine/file-pieces.ts'
import { residentsStopped } from '../engine/residents/resident-pool.ts'
import { DOT, hasDot } from '../engine/vault-paths.ts'
import { readPosition } from '../history/position.ts'
import { projectStatusQuiet } from '../history/project-status.ts'
import { versionDiffQuiet } from '../history/version-diff.ts'
import { viewRulesOf } from '../history/view-rules-file.ts'
import { localWalk } from '../never-share/local-walk.ts'
import { compileView, inViewUnder } from '../rules/view-matcher.ts'
import { readServiceFile, serviceAlive } from '../service-calls/ask-service.ts'
import { isServiceProcess } from '../service-calls/service-process.ts'

/** How many files are read before what was found is written. */
const PIECE_FILES_A_RUN = 5000
const PIECE_VERBS = new Set(['commit', 'sync', 'clone', 'reset', 'pull', 'restore', 'revert'])

/** Copies being indexed, and whether one more run is wanted. */
const running = new Map<string, { again: boolean }>()
let engineCannot = false

/** Whether this process keeps the piece index: the background service, or a process inside the desktop runtime. */
function keepsPieces(): boolean {
  return isServiceProcess() || insideDesktop()
}

/** Indexes the copy after an engine run that changed its files, unless a background service does so. */
export function piecesAfterRun({ verb, copy }: Pick<EngineRun, 'verb' | 'copy'>): void {
  if (!keepsPieces() || !PIECE_VERBS.has(verb)) return
  const service = isServiceProcess() ? null : readServiceFile(vaultHost().userDataDir())
  if (!service || !serviceAlive(service)) keepPieceIndex(copy)
}

/** Brings the copy's piece index up to date: one run per copy at a time, and at most one more waiting. */
export function keepPieceIndex(root: string): void {
  const index = pieceIndexDir(vaultHost().userDataDir())
  if (!index || engineCannot || !hasDot(root)) return
  const key = pathKey(root)
  const current = running.get(key)
  if (current) {
    current.again = true
    return
  }
  const run = { again: false }
  running.set(key, run)
  indexCopyPieces(index, root)
    .catch(error => console.warn(`[pieces] ${root}: ${error instanceof Error ? error.message : error}`))
    .finally(() => {
      running.delete(key)
      if (run.again) keepPieceIndex(root)
    })
}

/** Indexes what changed in the copy since it was last indexed. */
export async function indexCopyPieces(index: string, root: string): Promise<void> {
  const save = (await readPosition(root))?.revision.toLowerCase() ?? ''
  if (!isHash(save)) return
  const marker = join(root, DOT, 'velloran-pieces-at')
  const indexedAt = readableText(marker)?.trim().toLowerCase() || undefined
  if (indexedAt === save) return
  const view = viewRulesOf(root)
  if (!view.ok) return
  const { changed, removed } = await changesSince(root, indexedAt, save)
  // What a narrower view left on disk may be older, or edited: no list of changes tells.
  const rules = compileView(view.rules)
  // Stamped before the copy's changes are read: a file edited meanwhile shows by its stamp.
  const stamped = changed.filter(rel => inViewUnder(rules, rel)).flatMap(rel => stampedFile(root, rel))
  const unsaved = await unsavedPaths(root)
  if (!unsaved) return
  const files = stamped.filter(file => !unsaved.has(file.rel))
  const gone = [...new Set([...removed, ...staleInCopy(root)])]
  for (let at = 0; at === 0 || at < files.length; at += PIECE_FILES_A_RUN) {
    const found: IndexedFile[] = []
    for (const file of files.slice(at, at + PIECE_FILES_A_RUN)) {
      const pieces = await readPieces(root, file.rel)
      // A process that ends makes no more runs: the rest is left for the next one.
      if (engineCannot || residentsStopped()) return
      if (pieces && isUnchanged(file)) found.push({ ...file, pieces })
    }
    await updatePieceIndex(index, root, found, at === 0 ? gone : [])
  }
  replaceFile(marker, save, { flush: false })
}

type StampedFile = Omit<IndexedFile, 'pieces'>

function stampedFile(root: string, rel: string): StampedFile[] {
  const path = join(root, rel)
  const stamp = fileStamp(path)
  return stamp ? [{ rel, path, ...stamp }] : []
}

function isUnchanged({ path, size, mtime }: StampedFile): boolean {
  const now = fileStamp(path)
  return now?.size === size && now.mtime === mtime
}

async function readPieces(root: string, rel: string): Promise<Piece[] | undefined> {
  const pieces = await filePieces(root, rel)
  if (pieces !== 'cannot list') return pieces
  if (!engineCannot)
    console.warn(
      "[pieces] this kelm cannot list a file's pieces (fork patch 91): the piece index is not kept in this process",
    )
  engineCannot = true
  return undefined
}

async function changesSince(
  root: string,
  from: string | undefined,
  to: string,
): Promise<{ changed: readonly string[]; removed: string[] }> {
  const diff = from ? await versionDiffQuiet(root, from, to).catch(() => undefined) : undefined
  if (!diff?.ok) return { changed: localWalk(root)(''), removed: [] }
  const isRemoved = (change: string) => change.toLowerCase().startsWith('d')
  return {
    changed: diff.files.filter(file => !isRemoved(file.change)).map(file => file.path),
    removed: diff.files.filter(file => isRemoved(file.change)).map(file => file.path),
  }
}

/** Files whose content on disk is not what the save holds; nothing when that is not wholly known. */
async function unsavedPaths(root: string): Promise<Set<string> | undefined> {
  const status = await projectStatusQuiet(root)
  return status.ok && !status.partial ? new Set(status.files.map(file => file.rel)) : undefined
}

const LOCK_STALE_MS = 30_000
const SHARD_LOCK_WAIT_MS = 10_000
const SHARD_LOCK_POLL_MS = 25

type FileStamp = { size: number; mtime: number }
type IndexedFile = FileStamp & { rel: string; path: string; pieces: Piece[] }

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
  { waitMs = SHARD_LOCK_WAIT_MS }: { waitMs?: number } = {},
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
function staleInCopy(root: string): string[] {
  return [...readNote(root).keys()].filter(rel => !fileStamp(join(root, rel)))
}

/** A regular file's size and modification time, or nothing. */
function fileStamp(path: string): FileStamp | undefined {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats?.isFile() ? { size: stats.size, mtime: Math.trunc(stats.mtimeMs) } : undefined
}

async function withShardLock(index: string, prefix: string, waitMs: number, step: () => void): Promise<boolean> {
  const lock = join(index, `${prefix}.lock`)
  const deadline = Date.now() + waitMs
  try {
    while (!takeLock(lock)) {
      if (Date.now() >= deadline) return false
      await wait(SHARD_LOCK_POLL_MS)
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
