import { statSync } from 'node:fs'
import { join } from 'node:path'
import { asFields, words } from '../../base/json-of.ts'
import { within } from '../../base/time-limit.ts'
import { isRecent } from '../../base/times.ts'
import { commitIdentity, isMineAuthor, myAddresses } from '../../install/author.ts'
import { AI_KEYS } from '../../install/detected-agent.ts'
import { pathKey } from '../../install/path-key.ts'
import { forgetHistory } from '../engine/copy-memos.ts'
import { DOT } from '../engine/vault-paths.ts'
import { branchIdOf } from '../history/position.ts'
import { savesHeld } from '../history/saves-here.ts'
import { type ClaimRecord, projectClaims } from '../team/claims.ts'
import { type ProjectNews, projectSince, type SinceSave } from '../team/since.ts'
import { SINCE_SIDECAR } from '../team/since-start.ts'
import type { SessionFiles } from './agent-event.ts'

/** How long an answer waits for news to be read. */
export const HOOK_WAIT_MS = 5000
const HOOK_ASK_GAP_MS = 1000
const HOOK_IDLE_MS = 600_000
const HOOK_LOG_MAX = 500

/** One reading of a project's news, and which of its saves the copy made itself. */
export type LoggedNews = { seq: number; news: ProjectNews; madeHere: Set<string> }

/** The news of a project as they came, from which each session of an agent reads on where it left off. */
export type HookFeed = {
  /** The newest entry's number. */
  seq: number
  log: LoggedNews[]
  /** The lowest number that the log still has. */
  from: number
  /** The newest number that each session has heard. An agent may go from one project to another and back. */
  heard: WeakMap<SessionFiles, number>
  /** The ring count that the last reading stands for, and the highest one asked for. */
  covered: number
  want: number
  startedAt: number
  usedAt: number
  cursor?: string
  inflight?: Promise<void>
  /** A reading waits until it may start. */
  folding: boolean
}

const hookFeeds = new Map<string, HookFeed>()
let reads = 0

/** How often hooks had the vault asked for news. */
export function hookAskCount(): number {
  return reads
}

function countHookAsk(): void {
  reads++
}

export function hookFeed(root: string): HookFeed {
  const key = pathKey(root)
  let feed = hookFeeds.get(key)
  if (!feed) {
    const now = Date.now()
    const heard = new WeakMap()
    feed = { seq: 0, log: [], from: 1, heard, covered: -1, want: 0, startedAt: 0, usedAt: now, folding: false }
    hookFeeds.set(key, feed)
  }
  return feed
}

/** The feed of a project whose agents were heard lately. */
function feedInUse(root: string): HookFeed | undefined {
  const feed = hookFeeds.get(pathKey(root))
  return feed && !isIdle(feed) ? feed : undefined
}

/** Brings the feed up to what it wants; settles when the reading under way has ended. */
export function pumpFeed(root: string, feed: HookFeed): Promise<void> {
  if (feed.inflight) return feed.inflight
  if (isCurrent(feed)) return Promise.resolve()
  feed.inflight = readNext(root, feed).finally(() => {
    delete feed.inflight
    // Rings came meanwhile, or the vault did not answer.
    if (feed.cursor && !isCurrent(feed) && !isIdle(feed)) void pumpFeed(root, feed)
  })
  return feed.inflight
}

export function isCurrent({ cursor, covered, want }: HookFeed): boolean {
  return cursor !== undefined && covered >= want
}

async function readNext(root: string, feed: HookFeed): Promise<void> {
  const now = Date.now()
  if (isRecent(feed.startedAt, HOOK_ASK_GAP_MS, now)) {
    const gap = feed.startedAt + HOOK_ASK_GAP_MS - now
    feed.folding = true
    await new Promise(resolve => setTimeout(resolve, gap).unref())
    feed.folding = false
  }
  const { want } = feed
  feed.startedAt = Date.now()
  countHookAsk()
  try {
    // What was said and tagged goes on where it was also for a copy that went to another branch.
    const news = await projectSince(root, { cursor: feed.cursor, whole: true })
    if (!news.ok) return
    if (feed.cursor !== undefined) addToLog(feed, news, await savesMadeHere(root, news.saves))
    feed.cursor = news.cursor
    feed.covered = want
  } catch {
    // The next reading brings it.
  }
}

function addToLog(feed: HookFeed, news: ProjectNews, madeHere: Set<string>): void {
  feed.log.push({ seq: ++feed.seq, news, madeHere })
  while (feed.log.length > HOOK_LOG_MAX) feed.from = feed.log.shift()!.seq + 1
}

function isIdle({ usedAt }: HookFeed): boolean {
  return Date.now() - usedAt > HOOK_IDLE_MS
}

/** Whether a copy is still on a branch, as far as that can be told. */
async function isOnBranch(root: string, branch: string): Promise<boolean> {
  const now = await branchIdOf(root)
  return now === null || now === branch.toLowerCase()
}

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

/**
 * Which of these saves this copy made itself, by their ids: they are no news to whoever works in it. A save that names
 * an agent's session is only that session's own.
 */
export async function savesMadeHere(root: string, saves: SinceSave[]): Promise<Set<string>> {
  const mine = saves.filter(save => !sessionOfSave(save) && isMineAuthor(save.by, commitIdentity(), myAddresses()))
  if (mine.length === 0) return new Set()
  return savesHeld(
    root,
    mine.map(({ signature }) => signature),
  ).catch(() => new Set<string>())
}

/** The agent's session that made a save. */
export function sessionOfSave({ ai }: Pick<SinceSave, 'ai'>): string | undefined {
  const record = asFields(ai)
  return words(record[AI_KEYS.session]) ?? words(record.session)
}

export function resetForTests(): void {
  hookFeeds.clear()
  reads = 0
  hookSinceCache.clear()
  queued.clear()
}
