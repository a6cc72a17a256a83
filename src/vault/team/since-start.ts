import { join } from 'node:path'
import { isHash, isId } from '../../base/ids.ts'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { asFields, fieldsOf } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { isRecent } from '../../base/times.ts'
import { pathKey } from '../../install/path-key.ts'
import { boardFetch } from '../cloud/team-requests.ts'
import type { Position } from '../engine/history-records.ts'
import { stopSignal } from '../engine/stopping.ts'
import { DOT } from '../engine/vault-paths.ts'
import { getHistoryWindowQuiet } from '../history/history.ts'
import { branchIdOf, readPosition } from '../history/position.ts'
import { readSaves } from '../history/read-saves.ts'
import { savesApart } from '../history/saves-apart.ts'
import { type HostedProject, projectTeamOf } from '../projects/hosted-project.ts'
import { readCopy } from '../tags/tag-copy.ts'
import { type HistoryPage, readHistory } from './since-reader.ts'

/** How many of the vault's saves are looked through for one of this copy's. */
const ANCHOR_PAGE = 100
const OWN_SAVES = 2000

export type Anchor = { ok: true; cursor: SinceCursor; page?: HistoryPage }

/** The point where a copy last met the vault, which its news start from. */
export async function sinceAnchor({ root, id }: HostedProject): Promise<Anchor | Refused> {
  const position = await readPosition(root)
  const branch = position?.branchId?.toLowerCase() ?? ''
  if (!position || !isId(branch)) {
    return refused('the branch of this copy is not known: sync it first')
  }
  const met = readSinceSidecar(root)
  const known = met ?? { tags: readCopy(root)?.version ?? 0, threads: 0 }
  if (position.remote) return { ok: true, cursor: { branch, ...(await lastMet(root, position)), ...known } }
  const items = await readHistory(id, branch, ANCHOR_PAGE, 'the history').catch(() => [])
  const page = { branch, size: ANCHOR_PAGE, items }
  // A branch made here has no saves there yet. What is said and tagged in the project is news all the same.
  if (items.length === 0 && met) {
    const { revision, revisionNumber: number } = position
    return { ok: true, cursor: { branch, revision: revision.toLowerCase(), number, ...known }, page }
  }
  const numbers = new Map(items.map(({ signature, number }) => [signature, number]))
  const own = items.length > 0 ? (await getHistoryWindowQuiet(root, 'current', OWN_SAVES)).rows : []
  const saves = [position.revision, ...own.map(({ signature }) => signature)].map(save => save.toLowerCase())
  const revision = saves.find(save => numbers.has(save))
  if (!revision) return refused('none of the saves of this copy is on the vault yet: push or sync it first')
  const cursor = { branch, revision, number: numbers.get(revision)!, ...known }
  return { ok: true, cursor, page }
}

/**
 * Where the news go on for a copy that has left the branch of a cursor: with the saves of the one it is on, and with
 * all that was said and tagged meanwhile. The cursor's own place when it has not left, or that branch is not on the vault.
 */
export async function cursorAfterSwitch(project: HostedProject, cursor: SinceCursor): Promise<SinceCursor> {
  const branch = await branchIdOf(project.root)
  if (!branch || branch === cursor.branch) return cursor
  const here = await sinceAnchor(project)
  if (!here.ok || here.page?.items.length === 0) return cursor
  const { tags, threads } = cursor
  return { ...here.cursor, tags, threads }
}

/** The newest save on the vault's line that this copy holds: it may have learned of newer ones and brought none down yet. */
async function lastMet(root: string, position: Position): Promise<{ revision: string; number: number }> {
  const remote = { revision: position.remote!.toLowerCase(), number: position.remoteNumber ?? 0 }
  const apart = await savesApart(root, position.tip, remote.revision, { localOnly: true })
  const lacking = new Map(apart?.other.map(({ signature, parents }) => [signature, parents[0]]))
  let revision: string | undefined = remote.revision
  while (revision && lacking.has(revision)) revision = lacking.get(revision)
  if (!revision || revision === remote.revision) return remote
  const { rows } = await readSaves(root, { count: 1, revision }, { offline: true })
  return rows[0] ? { revision, number: rows[0].version } : remote
}

export const SINCE_SIDECAR = 'velloran-since'

/** How far this copy knew the tags and the board when it last met the vault. */
type SinceRecord = { tags: number; threads: number }

export function readSinceSidecar(root: string): SinceRecord | null {
  const kept = readJsonOr<Partial<SinceRecord & { v: 1 }> | null>(join(root, DOT, SINCE_SIDECAR), null)
  if (kept?.v !== 1 || !Number.isInteger(kept.tags)) return null
  return { tags: kept.tags!, threads: Number.isInteger(kept.threads) ? kept.threads! : 0 }
}

/** Notes that the copy met the vault: the news of this copy start here from now on. */
export async function recordSinceAnchor(
  root: string,
  repository: string,
  batch: Promise<number> = threadsBatch(repository).catch(() => 0),
): Promise<void> {
  const tags = readCopy(root)?.version ?? 0
  // A board that could not be read is not told from its beginning because of that.
  const threads = (await batch) || (readSinceSidecar(root)?.threads ?? 0)
  writeJsonAtomic(join(root, DOT, SINCE_SIDECAR), { v: 1, tags, threads, at: Date.now() })
}

/** The point that the news of a branch were read up to. */
export type SincePoint = {
  /** The last save seen on the branch, and its number. */
  revision: string
  number: number
  /** The version of the project's tags already seen. */
  tags: number
  /** The batch of the team's board already seen. */
  threads: number
}

export type SinceCursor = SincePoint & { branch: string }

export function encodeCursor({ branch, revision, number, tags, threads }: SinceCursor): string {
  const text = JSON.stringify({ v: 1, b: branch, r: revision, n: number, t: tags, h: threads })
  return Buffer.from(text, 'utf8').toString('base64url')
}

/** The point that a cursor's text names, or null for any other text. */
export function decodeCursor(text: string): SinceCursor | null {
  const typed = text.trim()
  if (!/^[\w-]+$/.test(typed)) return null
  const { v, b, r, n, t, h } = fieldsOf(Buffer.from(typed, 'base64url').toString('utf8'))
  const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0
  if (v !== 1 || typeof b !== 'string' || typeof r !== 'string') return null
  if (!isId(b) || !isHash(r)) return null
  if (!isCount(n) || !isCount(t) || !isCount(h)) return null
  return { branch: b, revision: r, number: n, tags: t, threads: h }
}

/** Beyond any batch there is: the answer carries no entries, only the number of the newest batch. */
const BEYOND = '999999999999999'
/** An early question older than this tells too little of the board as the copy met it. */
const EARLY_MS = 30_000

/** Questions for the board's batch that were asked just before a transfer, by the copy's path key. */
const threadsAsked = new Map<string, { at: number; got: Promise<number> }>()

/** The number of the newest batch on the board of a project's team; 0 when it cannot be read. */
export async function threadsBatch(repository: string): Promise<number> {
  const team = await projectTeamOf(repository)
  if (!team) return 0
  const query = new URLSearchParams({ since: BEYOND })
  const { status, json } = await boardFetch(team, { query, stop: stopSignal() })
  return status === 200 ? Number(asFields(json).version) || 0 : 0
}

/** Asks for the batch while a transfer runs, so that what is said meanwhile counts as news. */
export function askBatchEarly(root: string, repository: string): void {
  const got = threadsBatch(repository).catch(() => 0)
  threadsAsked.set(pathKey(root), { at: Date.now(), got })
}

/** The transfer failed: nothing is to take the answer. */
export function dropEarlyBatch(root: string): void {
  threadsAsked.delete(pathKey(root))
}

/** The batch as it was when the transfer began, else as it is now. */
export function batchAtTransfer(root: string, repository: string): Promise<number> {
  const key = pathKey(root)
  const early = threadsAsked.get(key)
  threadsAsked.delete(key)
  return early && isRecent(early.at, EARLY_MS) ? early.got : threadsBatch(repository).catch(() => 0)
}
