import { join } from 'node:path'
import { isHash } from '../../base/ids.ts'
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
import { readServiceFile, serviceAlive } from '../service-calls/service-file.ts'
import { isServiceProcess } from '../service-calls/service-process.ts'
import { fileStamp, type IndexedFile, pieceIndexDir, staleInCopy, updatePieceIndex } from './piece-shards.ts'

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
