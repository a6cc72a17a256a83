import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { copyStatus } from '../../engine/copy-status.ts'
import type { EngineRun } from '../../engine/engine-run.ts'
import { stageByName, unstageByName } from '../../engine/stage.ts'
import { verbIndex } from '../../engine/verbs.ts'
import { positionRecord } from '../../history/position.ts'
import { readSaves } from '../../history/read-saves.ts'
import { commonAncestor } from '../../history/saves-apart.ts'
import { localRevision, markFollowing, syncedAt } from '../../history/synced-mark.ts'
import { SUPERPOSED_FILE } from '../../rules/own-folders.ts'
import { listsEvery, mergeRecords } from '../clashes/beside/join-records.ts'
import {
  type ClashEntry,
  noPaths,
  type OtherVersion,
  readSuperposed,
  recordText,
  type SuperpositionRecord,
  superposedAt,
  writeRecordText,
  writeSuperposed,
} from '../clashes/beside/superposition-record.ts'
import { restoreSwaps } from '../clashes/beside/swaps-after-run.ts'
import { keptTo } from '../files/file-at.ts'
import { withScratch } from '../files/scratch.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { commitRefusal } from '../saves/commit/commit-refusal.ts'

/**
 * The copy's newest save before a run in which the engine may merge the superposition record as an ordinary file, and so
 * drop clashes that one side added. Null when nothing can be lost; a sync that only follows the vault is marked as such.
 */
export async function recordBeforeMerge(run: EngineRun): Promise<string | null> {
  const { root, verb } = run
  if (recordText(root) === null || !mayMerge(run)) return null
  const here = await localRevision(root)
  if (verb !== 'sync' || !(await onlyFollows(run, here))) return here
  markFollowing(root)
  return null
}

async function onlyFollows({ root, offline }: EngineRun, here: string | null): Promise<boolean> {
  if (here !== null && here === syncedAt(root)) return true
  return (await positionRecord(root, { offline, timeoutMs: 8000 })).ahead === 0
}

/** Brings back into the record what the engine's merge of it dropped, as a save of its own. Never throws. */
export async function keepEveryRecord(root: string, before: string | null): Promise<void> {
  if (!before) return
  try {
    if ((await copyStatus(root)).mergeWaits) return
    const { rows } = await readSaves(root, { count: 1 }, { offline: true })
    const [one, other] = rows[0]?.parents ?? []
    if (!one || !other || ![one, other].includes(before)) return
    const now = readSuperposed(root)
    const sides = await Promise.all([superposedAt(root, one), superposedAt(root, other)])
    if (sides.every(side => listsEvery(now, side))) return
    const base = await superposedAt(root, await commonAncestor(root, one, other))
    const joined = sides.reduce((record, side) => mergeRecords(record, side, { base }), now)
    const merged = await withoutGone(root, joined)
    if (!listsEvery(now, merged)) await saveRecord(root, merged)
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

/**
 * The record without versions whose file is neither on disk nor in the copy's save. A file may be missing only because the
 * view leaves it out.
 */
async function withoutGone(root: string, record: SuperpositionRecord): Promise<SuperpositionRecord> {
  const paths = noPaths<ClashEntry>()
  for (const [path, entry] of Object.entries(record.paths)) {
    const versions: OtherVersion[] = []
    for (const version of entry.versions) if (!version.at || (await isHere(root, version.at))) versions.push(version)
    if (versions.length > 0) paths[path] = { ...entry, versions }
  }
  return { ...record, paths }
}

async function isHere(root: string, place: string): Promise<boolean> {
  if (existsSync(join(root, place))) return true
  return withScratch(root, 'gone', async scratch => (await keptTo(root, place, scratch)) !== 'absent')
}

async function saveRecord(root: string, record: SuperpositionRecord): Promise<void> {
  const earlier = recordText(root)
  writeSuperposed(root, record)
  await stageByName(root, [SUPERPOSED_FILE])
  const commit = await commitVersion(root, 'kept every superposition through the merge', { offline: true })
  if (commit.ok) {
    await restoreSwaps(root)
    return
  }
  console.warn(`[superposition] ${root}: the merged record was not saved: ${commitRefusal(commit.out)}`)
  await unstageByName(root, [SUPERPOSED_FILE])
  writeRecordText(root, earlier)
}
