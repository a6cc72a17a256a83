import { statSync } from 'node:fs'
import { join } from 'node:path'
import { isRecent } from '../../base/recent.ts'
import { within } from '../../base/within.ts'
import { pathKey } from '../../install/path-key.ts'
import { forgetHistory } from '../engine/copy-memos.ts'
import { DOT } from '../engine/vault-paths.ts'
import { type ClaimRecord, projectClaims } from '../team/claims.ts'
import { type ProjectNews, projectSince } from '../team/since.ts'
import { SINCE_SIDECAR } from '../team/since-start.ts'
import { countHookAsk, feedInUse, HOOK_WAIT_MS, hookFeed, isOnBranch, pumpFeed } from './news-feed.ts'

const REUSED_MS = 20_000

type Answer = (ProjectNews & { claims: ClaimRecord[] }) | { ok: false }

/** Everything that moved since a copy last met the vault, and who works on what, as read for a ring count. */
type WholeRead = {
  at: number
  rings: number
  /** When the copy had last met the vault. */
  met: number
  done: boolean
  /** The branch that it tells of, once read. */
  branch?: string
  answer: Promise<Answer>
}

const hookSinceCache = new Map<string, WholeRead>()
const queued = new Map<string, WholeRead>()

/** What moved since this copy last met the vault; `ok` is false when that was not read in time. */
export async function hookSince(root: string, rings: number | null, wait = HOOK_WAIT_MS): Promise<Answer> {
  hookFeed(root).usedAt = Date.now()
  const kept = hookSinceCache.get(pathKey(root))
  const isFresh =
    kept &&
    kept.met === metAt(root) &&
    ((rings === null && isRecent(kept.at, REUSED_MS)) || (rings !== null && kept.rings >= rings))
  const read =
    isFresh && (!kept.branch || (await isOnBranch(root, kept.branch))) ? kept : readHookSince(root, rings ?? 0)
  return (await within(read.answer, wait).catch(() => undefined)) ?? { ok: false }
}

/** A reading that stands for at least this many rings: the one under way, the one to follow it, or a new one. */
function readHookSince(root: string, rings: number): WholeRead {
  const key = pathKey(root)
  const kept = hookSinceCache.get(key)
  if (!kept || kept.done) return askHookSince(root, rings)
  if (kept.rings >= rings && kept.met === metAt(root)) return kept
  const next = queued.get(key)
  if (next) {
    next.rings = Math.max(next.rings, rings)
    return next
  }
  const follow: WholeRead = { at: Date.now(), rings, met: 0, done: false, answer: Promise.resolve({ ok: false }) }
  follow.answer = kept.answer
    .catch(() => {})
    .then(() => {
      queued.delete(key)
      return askHookSince(root, follow.rings).answer
    })
  queued.set(key, follow)
  return follow
}

/** A project's bell rang: what its agents may ask next is read already. */
export function hookRing(root: string, rings: number): void {
  const feed = feedInUse(root)
  if (!feed) return
  feed.want = Math.max(feed.want, rings)
  if (feed.cursor) void pumpFeed(root, feed)
  const kept = hookSinceCache.get(pathKey(root))
  if (kept && kept.rings < rings) readHookSince(root, rings).answer.catch(() => {})
}

function askHookSince(root: string, rings: number): WholeRead {
  const key = pathKey(root)
  const met = metAt(root)
  // What is remembered of the copy's place may be from before it met the vault.
  if (hookSinceCache.get(key)?.met !== met) forgetHistory(root, true)
  countHookAsk()
  const read: WholeRead = { at: Date.now(), rings, met, done: false, answer: Promise.resolve({ ok: false }) }
  read.answer = newsAndClaims(root)
    .catch((): Answer => ({ ok: false }))
    .then(answer => {
      read.done = true
      if (answer.ok) read.branch = answer.branch
      if (!answer.ok && hookSinceCache.get(key) === read) hookSinceCache.delete(key)
      return answer
    })
  hookSinceCache.set(key, read)
  return read
}

async function newsAndClaims(root: string): Promise<Answer> {
  const reading = projectClaims(root).catch(() => undefined)
  const news = await projectSince(root, { whole: true })
  if (!news.ok) return news
  const claims = await reading
  return { ...news, claims: claims?.ok ? claims.claims : [] }
}

/** When the copy last met the vault: what was read before does not hold any more. */
function metAt(root: string): number {
  return statSync(join(root, DOT, SINCE_SIDECAR), { throwIfNoEntry: false })?.mtimeMs ?? 0
}

export function resetForTests(): void {
  hookSinceCache.clear()
  queued.clear()
}
