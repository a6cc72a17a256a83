import { pathKey } from '../../install/path-key.ts'
import { branchIdOf } from '../history/position.ts'
import { type ProjectNews, projectSince } from '../team/since.ts'
import { decodeCursor } from '../team/since-start.ts'
import type { SessionFiles } from './agent-session.ts'
import { savesMadeHere } from './saves-made-here.ts'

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

export function countHookAsk(): void {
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
export function feedInUse(root: string): HookFeed | undefined {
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
  const gap = feed.startedAt + HOOK_ASK_GAP_MS - Date.now()
  if (gap > 0) {
    feed.folding = true
    await new Promise(resolve => setTimeout(resolve, gap).unref())
    feed.folding = false
  }
  const { want } = feed
  feed.startedAt = Date.now()
  countHookAsk()
  try {
    // A copy that went to another branch hears that one's news from there on.
    const branch = feed.cursor && decodeCursor(feed.cursor)?.branch
    const cursor = branch && (await isOnBranch(root, branch)) ? feed.cursor : undefined
    const news = await projectSince(root, { cursor, whole: true })
    if (!news.ok) return
    if (cursor !== undefined) addToLog(feed, news, await savesMadeHere(root, news.saves))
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

export function resetForTests(): void {
  hookFeeds.clear()
  reads = 0
}

/** Whether a copy is still on a branch, as far as that can be told. */
export async function isOnBranch(root: string, branch: string): Promise<boolean> {
  const now = await branchIdOf(root)
  return now === null || now === branch.toLowerCase()
}
