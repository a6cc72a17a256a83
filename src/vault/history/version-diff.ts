import { sep } from 'node:path'
import { kelm, kelmStream } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { jsonLine } from '../engine/output/output-lines.ts'
import { pathArg } from '../engine/path-args.ts'
import { vaultReachable } from '../projects/wait-for-cloud.ts'
import {
  addDiffRow,
  DIFF_PAGE,
  type DiffRow,
  type DiffSlice,
  type DiffWriter,
  diffCachePath,
  dropDiff,
  keepDiff,
  readDiffCache,
  remember,
  startDiff,
} from './diff-cache.ts'
import { fileInFolder, NOT_IN_PROJECT, rootFor } from './file-in-copy.ts'
import { hereElseOnVault, mayDoOnVault, readableStoreError } from './here-else-on-vault.ts'
import { BAD_SAVE_ID, isSaveIdText } from './save-named.ts'
import { changeLetter } from './save-row.ts'

export type { DiffRow } from './diff-cache.ts'

type VersionDiff = { ok: true; files: DiffRow[]; total: number } | { ok: false; error: string }

type DiffPage = { offset?: number; limit?: number }

/** Where files lie that differ, and where those lay that were moved. */
export function changedPlaces(rows: readonly { path: string; fromPath?: string }[]): string[] {
  return rows.flatMap(({ path, fromPath }) => (fromPath ? [path, fromPath] : [path]))
}

/** Every path that differs between two saves; `runFolder` reads them from another project folder. */
export async function versionDiffQuiet(
  root: string,
  from: string,
  to: string,
  runFolder?: string,
  page?: DiffPage,
): Promise<VersionDiff> {
  if (!isSaveIdText(from) || !isSaveIdText(to)) return { ok: false, error: BAD_SAVE_ID }
  const folder = runFolder?.trim() ? runFolder : root
  const slice = page ? sliceOf(page) : { offset: 0, limit: Number.POSITIVE_INFINITY }
  const file = diffCachePath(folder, from, to)
  const kept = await readDiffCache(file, slice)
  if (kept) return { ok: true, ...kept }
  const { run, diff } = await readDiff(folder, from, to, file, slice)
  if (!run.ok) {
    dropDiff(diff)
    return { ok: false, error: await readableStoreError(folder, run.out) }
  }
  keepDiff(diff)
  if (!page) remember(file, diff.files)
  return { ok: true, files: diff.files, total: diff.total }
}

function sliceOf({ offset, limit }: DiffPage): DiffSlice {
  return {
    offset: Math.max(0, Math.trunc(Number(offset)) || 0),
    limit: Math.max(1, Math.min(DIFF_PAGE, Math.trunc(Number(limit)) || DIFF_PAGE)),
  }
}

type Read = { run: KelmResult; diff: DiffWriter }

async function readDiff(root: string, from: string, to: string, file: string, slice: DiffSlice): Promise<Read> {
  const read = async (offline: boolean, signal?: AbortSignal): Promise<Read> => {
    const diff = startDiff(file, slice)
    const run = await kelmStream(root, ['--json', 'revision', 'diff', from, '--target', to], {
      offline,
      signal,
      viaResident: true,
      onLine(line) {
        const row = rowIn(line)
        if (row) addDiffRow(diff, row)
      },
    })
    return { run, diff }
  }
  const offline = await read(true)
  if (!mayDoOnVault(root, offline.run)) return offline
  // An unreachable vault would hold the run up for long.
  const stop = new AbortController()
  const online = read(false, stop.signal)
  const reachable = await vaultReachable(root)
  if (!reachable) stop.abort()
  const [dropped, taken] = reachable ? [offline, await online] : [await online, offline]
  dropDiff(dropped.diff)
  return taken
}

function rowIn(line: string): DiffRow | undefined {
  if (!line.startsWith('{') || !line.includes('revisionDiffFile')) return undefined
  const data = (jsonLine(line)?.data ?? {}) as Record<string, unknown>
  const { path, action, fromPath } = data
  if (typeof path !== 'string' || path === '') return undefined
  const moved = typeof fromPath === 'string' && fromPath !== ''
  const isKept = typeof action === 'string' && action.toLowerCase() === 'keep'
  const sameFile = data.oldAddress === data.newAddress && data.oldIsFile === data.newIsFile
  if (isKept && !moved && sameFile) return undefined
  const row: DiffRow = { change: changeLetter(action, fromPath), path: path.replaceAll(sep, '/') }
  if (moved) row.fromPath = fromPath.replaceAll(sep, '/')
  if (moved && data.onlyMoved === true) row.isSame = true
  return row
}

type FileDiff = { ok: true; diff: string } | { ok: false; error: string }

/** The unified diff of one file between two saves, or against the file on disk. */
export async function fileDiffQuiet(
  root: string,
  file: string,
  source?: string,
  target?: string,
  runFolder?: string,
  context?: number,
): Promise<FileDiff> {
  if ([source, target].some(id => id && !isSaveIdText(id))) return { ok: false, error: BAD_SAVE_ID }
  // Between saves also a file is compared that is no longer on disk.
  const place = runFolder?.trim()
    ? fileInFolder(runFolder, file)
    : (rootFor(root, file) ?? (source && target ? rootFor(root, file, false) : null))
  if (!place) return { ok: false, error: NOT_IN_PROJECT }
  const args = ['diff', pathArg(place.rel)]
  if (source) args.push('--source', source)
  if (target) args.push('--target', target)
  if (context !== undefined && Number.isFinite(context)) args.push('-U', String(Math.max(0, Math.trunc(context))))
  const run = await hereElseOnVault(place.root, offline => kelm(place.root, args, { offline }))
  return run.ok ? { ok: true, diff: run.out } : { ok: false, error: run.out.slice(0, 400) }
}
