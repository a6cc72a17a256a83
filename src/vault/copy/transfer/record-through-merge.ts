import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { EngineRun } from '../../engine/around-runs.ts'
import { copyStatus } from '../../engine/copy-status.ts'
import { positionRecord } from '../../engine/position-record.ts'
import { verbIndex } from '../../engine/verbs.ts'
import { keptTo, textAtRevision } from '../record/file-at.ts'
import { threeWayRecord } from '../record/record-union.ts'
import { restoreSwaps } from '../record/restore-swaps.ts'
import { dropTmp, tmpIn } from '../record/scratch.ts'
import { stageByName, unstageByName } from '../record/stage-by-name.ts'
import {
  parseRecord,
  readSuperposed,
  recordText,
  SUPERPOSED_FILE,
  type SuperpositionRecord,
  writeSuperposed,
} from '../record/superposition-record.ts'
import { localRevision, markFollowing, syncedAt } from '../record/synced-mark.ts'
import { commitVersion } from '../saving/commit.ts'
import { commitRefusal } from '../saving/commit-words.ts'

/** The record's text here, and the one both sides started from when it is known. */
export type RecordBefore = { mine: string; base: string | null }

/**
 * The superposition record before a run in which the engine may merge it as an ordinary file, and so drop clashes that
 * one side added. Null when nothing can be lost; a sync that only follows the vault is marked as such.
 */
export async function recordBeforeMerge(run: EngineRun): Promise<RecordBefore | null> {
  const { root, verb, offline } = run
  const mine = recordText(root)
  if (mine === null || !mayMerge(run)) return null
  if (verb !== 'sync') return { mine, base: null }
  const here = await localRevision(root)
  if (here !== null && here === syncedAt(root)) {
    markFollowing(root)
    return null
  }
  const vault = await positionRecord(root, { offline, timeoutMs: 8000 })
  if (vault.ahead === 0) {
    markFollowing(root)
    return null
  }
  return { mine, base: vault.newestThere ? await textAtRevision(root, SUPERPOSED_FILE, vault.newestThere) : null }
}

/** Brings back into the record what the engine's merge of it dropped, as a save of its own. Never throws. */
export async function keepEveryRecord(root: string, before: RecordBefore | null): Promise<void> {
  if (!before) return
  try {
    if ((await copyStatus(root)).mergeWaits) return
    const now = readSuperposed(root)
    const [base, mine] = [before.base, before.mine].map(parseRecord) as [SuperpositionRecord, SuperpositionRecord]
    const gone = await goneFiles(root, [mine, now])
    const merged = threeWayRecord(base, mine, now, place => gone.has(place))
    if (entriesText(merged) !== entriesText(now)) await saveRecord(root, merged)
  } catch (error) {
    console.warn(`[superposition] ${root}: ${(error as Error).message}`)
  }
}

/** A sync to a named save, to another view, or one that resets the copy, never merges. */
function mayMerge({ args, verb }: EngineRun): boolean {
  if (args.includes('--dry-run')) return false
  if (verb !== 'sync') return true
  const rest = args.slice(verbIndex(args) + 1)
  return !rest.some(arg => !arg.startsWith('-') || arg === '--reset' || arg === '--view')
}

/** Set-aside files that are neither on disk nor in the copy's save. A file may be missing only because the view leaves it out. */
async function goneFiles(root: string, records: SuperpositionRecord[]): Promise<Set<string>> {
  const places = records.flatMap(record =>
    Object.values(record.paths).flatMap(entry => entry.versions.flatMap(version => version.at ?? [])),
  )
  const gone = new Set<string>()
  for (const place of new Set(places)) {
    if (existsSync(join(root, place))) continue
    const scratch = tmpIn(root, 'gone')
    if ((await keptTo(root, place, scratch)) === 'absent') gone.add(place)
    dropTmp(scratch)
  }
  return gone
}

async function saveRecord(root: string, record: SuperpositionRecord): Promise<void> {
  const earlier = recordText(root)
  writeSuperposed(root, record)
  await stageByName(root, [SUPERPOSED_FILE], { timeoutMs: 600_000 })
  const commit = await commitVersion(root, 'kept every superposition through the merge', { offline: true })
  if (commit.ok) {
    await restoreSwaps(root, new Map())
    return
  }
  console.warn(`[superposition] ${root}: the merged record was not saved: ${commitRefusal(commit.out)}`)
  await unstageByName(root, [SUPERPOSED_FILE], { timeoutMs: 120_000 })
  if (earlier === null) rmSync(join(root, SUPERPOSED_FILE), { force: true })
  else writeFileSync(join(root, SUPERPOSED_FILE), earlier)
}

function entriesText({ paths }: SuperpositionRecord): string {
  return JSON.stringify(Object.entries(paths).sort(([a], [b]) => (a < b ? -1 : 1)))
}
