/*
 * Asks the engine for the per-file delta of one save and turns it into a byte total or a list of
 * touched files with sizes. Both exported functions turn away a malformed id first, then share one
 * streamed read and hand its error on unchanged. Totals are kept per folder in memory and in a
 * cache file, so a repeated question needs no engine run; file lists are read anew each time.
 */
import { readFields } from '../../base/json-file.ts'
import { pathKey } from '../../install/path-key.ts'
import { kelmStream } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { cacheFile, writeCache } from './cache-file.ts'
import { readableStoreError } from './here-else-on-vault.ts'
import { BAD_SAVE_ID, isSaveIdText } from './save-named.ts'
import { changeLetter } from './save-row.ts'

type TouchedFile = { path: string; size: number; change: 'A' | 'M' | 'D' }

type Delta = { path?: unknown; size?: unknown; action?: unknown; flagFile?: unknown; flagModify?: unknown }

/** How many bytes each save added, by its id, per cache file. */
const bytesMemo = new Map<string, Map<string, number>>()

/** The bytes that a save added. */
export async function revisionBytes(
  root: string,
  save: string,
  runFolder?: string,
): Promise<{ ok: true; bytes: number; files?: number } | { ok: false; error: string }> {
  if (!isSaveIdText(save)) return { ok: false, error: BAD_SAVE_ID }
  const folder = runFolder?.trim() ? runFolder : root
  const file = cacheFile('bytes', pathKey(folder), '.json')
  const known = bytesCacheFor(file)
  const kept = known.get(save)
  // A total of 0 is a valid answer, hence the test against undefined. The file count is not
  // cached, so `files` is missing here.
  if (kept !== undefined) return { ok: true, bytes: kept }
  const read = await deltasOf(folder, save)
  if (!read.ok) return read
  const written = read.deltas.filter(delta => delta.flagFile && changeLetter(delta.action) !== 'D')
  const bytes = written.reduce((sum, delta) => sum + sizeOf(delta), 0)
  // Reached only after a successful read, so a failed one is tried again next time.
  known.set(save, bytes)
  writeCache(file, Object.fromEntries(known))
  return { ok: true, bytes, files: written.length }
}

/** The size of every file that a save touched. */
export async function revisionFileSizes(
  root: string,
  save: string,
): Promise<{ ok: true; files: TouchedFile[] } | { ok: false; error: string }> {
  if (!isSaveIdText(save)) return { ok: false, error: BAD_SAVE_ID }
  const read = await deltasOf(root, save)
  if (!read.ok) return read
  return { ok: true, files: read.deltas.map(touchedFile).filter(file => file !== undefined) }
}

function touchedFile(delta: Delta): TouchedFile | undefined {
  const { path, action } = delta
  if (!delta.flagFile || typeof path !== 'string' || path === '') return undefined
  // A kept file counts as touched only when its modify flag is set.
  if (action === 'keep' && !delta.flagModify) return undefined
  const letter = changeLetter(action)
  if (letter === 'D') return { path, size: 0, change: 'D' }
  // Moves and copies, letter R, come out as M, since the result type has no R.
  return { path, size: sizeOf(delta), change: letter === 'A' ? 'A' : 'M' }
}

async function deltasOf(
  root: string,
  save: string,
): Promise<{ ok: true; deltas: Delta[] } | { ok: false; error: string }> {
  const args = ['--json', 'revision', 'info', '--delta', save]
  const deltas: Delta[] = []
  // Streamed: the list of a first save of many files is longer than a one-shot run may print.
  const run = await kelmStream(root, args, {
    offline: true,
    viaResident: true,
    onLine: line => deltas.push(...kelmRows<Delta>(line, 'revisionInfoDelta')),
  })
  // Entries gathered before a failure are dropped, so a partial list does not pass for a whole
  // one.
  return run.ok ? { ok: true, deltas } : { ok: false, error: await readableStoreError(root, run.out) }
}

/**
 * A missing, non-numeric or negative size counts as 0: sizes of 100, -5 and none add up to 100.
 */
function sizeOf({ size }: Delta): number {
  return typeof size === 'number' && size > 0 ? size : 0
}

/**
 * Callers get the map held in the memo itself, so a total they set is there for the next call.
 */
function bytesCacheFor(file: string): Map<string, number> {
  let known = bytesMemo.get(file)
  if (!known) bytesMemo.set(file, (known = readBytes(file)))
  return known
}

function readBytes(file: string): Map<string, number> {
  const entries = Object.entries(readFields(file))
  return new Map(entries.filter((entry): entry is [string, number] => typeof entry[1] === 'number'))
}
