import { every } from '../../base/every.ts'
import { autoPush } from '../copy/transfer/auto-push.ts'
import { pushFailDetail } from '../copy/transfer/push-failure.ts'
import type { PushResult } from '../copy/transfer/push-with-merge.ts'
import { detailSaid } from '../engine/older-saves.ts'
import type { LastPush, ProjectRecord } from '../projects/project-record.ts'
import { projectsNow, recordAt } from '../projects/projects-file.ts'
import { ASKED_SIGNIN_ENDED, lastPushOf, markLastPush } from '../projects/push-records.ts'
import { vaultReachable } from '../projects/wait-for-cloud.ts'
import { holdingCopy, isTaken } from '../turns/holding-copy.ts'
import { endOwedPush, type ProjectRuntime, runtime } from '../turns/runtime.ts'

const FOLLOW_INTERVAL_MS = 15_000
/** Each push that fails doubles the wait for the next try, up to the most. */
const RETRY_MS = 15_000
const RETRY_MOST_MS = 600_000

const followed = new Set<string>()
let stopFollowing: (() => void) | undefined
/** Since when saves wait that the vault refused for good, by project. */
const givenUp = new Map<string, number | undefined>()
/** Projects whose owed push is being tried now. */
const retryingPush = new Set<string>()

/** Retries a project's owed push every 15 s until its watcher stops. */
export function armFollow(root: string): void {
  followed.add(root)
  stopFollowing ??= every(FOLLOW_INTERVAL_MS, followAll)
}

export function disarmFollow(root: string): void {
  followed.delete(root)
  if (followed.size > 0) return
  stopFollowing?.()
  stopFollowing = undefined
}

export function isFollowed(root: string): boolean {
  return followed.has(root)
}

export function disarmAllFollows(): void {
  for (const root of followed) disarmFollow(root)
}

function followAll(): void {
  const records = new Map(projectsNow().projects.map(record => [record.path, record]))
  for (const root of followed) void followTick(root, records.get(root))
}

export async function followTick(root: string, record = recordAt(root)): Promise<void> {
  const entry = runtime.get(root)
  if (entry && isOwed(root, record)) Object.assign(entry, { pushPending: true, isOwedBySelf: true })
  // Somebody has switched that off since: they send when they want to.
  else if (entry?.isOwedBySelf && record?.autoPush !== true) endOwedPush(entry)
  if (!entry || !isDue(entry) || retryingPush.has(root)) return
  retryingPush.add(root)
  try {
    if (!(await vaultReachable(root))) return
    // The project may have been taken, or removed, while its vault was looked for.
    if (!isDue(entry) || runtime.get(root) !== entry) return
    // What is being saved goes along.
    if (!(await holdingCopy(root, async () => ({}), 0))) return
    const push = await autoPush(root, entry)
    if (push.afterAnother) entry.retryAt = Date.now() + FOLLOW_INTERVAL_MS
    else if (push.waiting) waits(root, entry)
    else if (push.ok) wentThrough(root, entry, push)
    else await failed(root, entry, push)
  } catch (error) {
    console.warn(`[follow] ${root}: the push could not be tried: ${(error as Error).message}`)
  } finally {
    retryingPush.delete(root)
  }
}

/** Whether saves wait that another process made while the vault was away; those that were refused wait for a new push. */
function isOwed(root: string, record: Readonly<ProjectRecord> | undefined): boolean {
  const { autoPush: sends, vaultAt, unpushedAt } = record ?? {}
  return sends === true && vaultAt !== undefined && unpushedAt !== undefined && givenUp.get(root) !== unpushedAt
}

function isDue(entry: ProjectRuntime): boolean {
  const waitMs = (entry.retryAt ?? 0) - Date.now()
  // No wait is longer than the most, unless the clock was set back since.
  return !isTaken(entry) && entry.pushPending === true && (waitMs <= 0 || waitMs > RETRY_MOST_MS)
}

/** The sign-in that asked for the push has ended. */
function waits(root: string, entry: ProjectRuntime): void {
  if (lastPushOf(root).lastPush?.state !== 'waiting')
    markLastPush(root, { at: Date.now(), state: 'waiting', outcome: 'waiting', error: ASKED_SIGNIN_ENDED })
  entry.detail = ASKED_SIGNIN_ENDED
  entry.retryAt = Date.now() + FOLLOW_INTERVAL_MS
}

function wentThrough(root: string, entry: ProjectRuntime, push: PushResult): void {
  endOwedPush(entry)
  recordAgain(root, { state: 'sent', outcome: push.merged ? 'merged' : push.fastForwarded ? 'fast-forwarded' : 'sent' })
}

async function failed(root: string, entry: ProjectRuntime, push: PushResult): Promise<void> {
  const tries = (entry.retryTries ?? 0) + 1
  const delay = pushRetryAfter(tries, push.clash !== undefined, push.refusedForGood)
  if (delay === null) {
    entry.pushPending = false
    givenUp.set(root, recordAt(root)?.unpushedAt)
    noMoreTries(entry)
  } else {
    entry.retryTries = tries
    entry.retryAt = Date.now() + delay
  }
  if (push.clash) return
  entry.detail = await pushFailDetail(root, push)
  const state = push.refusedForGood ? 'refused' : 'failed'
  recordAgain(root, { state, outcome: state, error: detailSaid(entry.detail) || 'push failed' })
}

/** How long to wait before the next push is tried, or null when trying again is no use. */
export function pushRetryAfter(tries: number, conflicted: boolean, refused: boolean): number | null {
  if (conflicted || refused) return null
  return Math.min(RETRY_MS * 2 ** (Math.max(1, tries) - 1), RETRY_MOST_MS)
}

function noMoreTries(entry: ProjectRuntime): void {
  entry.retryTries = 0
  delete entry.retryAt
}

/** Only a push that somebody asked for has a record to bring up to date. */
function recordAgain(root: string, push: Omit<LastPush, 'at'>): void {
  if (lastPushOf(root).lastPush) markLastPush(root, { at: Date.now(), ...push })
}

export function resetForTests(): void {
  disarmAllFollows()
  retryingPush.clear()
  givenUp.clear()
}
