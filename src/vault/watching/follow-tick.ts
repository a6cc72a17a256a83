import { autoPush } from '../copy/transfer/auto-push.ts'
import type { PushResult } from '../copy/transfer/push-with-merge.ts'
import { pushFailDetail, pushRetryAfter } from '../copy/transfer/push-words.ts'
import { detailSaid } from '../engine/older-saves.ts'
import { engineSaid } from '../engine/said.ts'
import type { LastPush } from '../projects/project-record.ts'
import { recordAt } from '../projects/projects-file.ts'
import { ASKED_SIGNIN_ENDED, lastPushOf, markLastPush, markUnpushed } from '../projects/push-records.ts'
import { vaultReachable } from '../projects/reachability.ts'
import { holdingCopy } from '../turns/holding-copy.ts'
import { isTaken, type ProjectRuntime, runtime } from '../turns/runtime.ts'

const FOLLOW_MS = 15_000

const timers = new Map<string, NodeJS.Timeout>()
/** Since when saves wait that the vault refused for good, by project. */
const givenUp = new Map<string, number | undefined>()
/** Projects whose owed push is being tried now. */
const pushing = new Set<string>()

/** Retries a project's owed push every 15 s until its watcher stops. */
export function armFollow(path: string): void {
  if (timers.has(path)) return
  timers.set(path, setInterval(() => void followTick(path), FOLLOW_MS).unref())
}

export function disarmFollow(path: string): void {
  clearInterval(timers.get(path))
  timers.delete(path)
}

export function isFollowed(path: string): boolean {
  return timers.has(path)
}

export function disarmAllFollows(): void {
  for (const path of [...timers.keys()]) disarmFollow(path)
}

export async function followTick(path: string): Promise<void> {
  const entry = runtime.get(path)
  if (entry && isOwed(path)) entry.pushPending = true
  if (!entry || !isDue(entry) || pushing.has(path)) return
  pushing.add(path)
  try {
    if (!(await vaultReachable(path))) return
    // The project may have been taken, or removed, while its vault was looked for.
    if (!isDue(entry) || runtime.get(path) !== entry) return
    const push = await holdingCopy(path, () => autoPush(path, entry), 0)
    if (!push) return
    if (push.waiting) waits(path, entry)
    else if (push.ok) wentThrough(path, entry, push)
    else await failed(path, entry, push)
  } catch (error) {
    console.warn(`[follow] ${path}: the push could not be tried: ${(error as Error).message}`)
  } finally {
    pushing.delete(path)
  }
}

/** Whether saves wait that another process made while the vault was away; those that were refused wait for a new push. */
function isOwed(path: string): boolean {
  const { autoPush: sends, vaultAt, unpushedAt } = recordAt(path) ?? {}
  return sends === true && vaultAt !== undefined && unpushedAt !== undefined && givenUp.get(path) !== unpushedAt
}

function isDue(entry: ProjectRuntime): boolean {
  return !isTaken(entry) && entry.pushPending === true && Date.now() >= (entry.retryAt ?? 0)
}

/** The sign-in that asked for the push has ended. */
function waits(path: string, entry: ProjectRuntime): void {
  if (lastPushOf(path).lastPush?.state !== 'waiting')
    markLastPush(path, { at: Date.now(), state: 'waiting', outcome: 'waiting', error: ASKED_SIGNIN_ENDED })
  entry.detail = ASKED_SIGNIN_ENDED
  entry.retryAt = Date.now() + FOLLOW_MS
}

function wentThrough(path: string, entry: ProjectRuntime, push: PushResult): void {
  entry.pushPending = false
  noMoreTries(entry)
  markUnpushed(path, null)
  recordAgain(path, { state: 'sent', outcome: push.merged ? 'merged' : push.fastForwarded ? 'fast-forwarded' : 'sent' })
  if (entry.status === 'ready') delete entry.detail
}

async function failed(path: string, entry: ProjectRuntime, push: PushResult): Promise<void> {
  const tries = (entry.retryTries ?? 0) + 1
  const refused = engineSaid(push.out, 'refused for good')
  const delay = pushRetryAfter(tries, push.clash !== undefined, refused)
  if (delay === null) {
    entry.pushPending = false
    givenUp.set(path, recordAt(path)?.unpushedAt)
    noMoreTries(entry)
  } else {
    entry.retryTries = tries
    entry.retryAt = Date.now() + delay
  }
  if (push.clash) return
  entry.detail = await pushFailDetail(path, push.out)
  const state = refused ? 'refused' : 'failed'
  recordAgain(path, { state, outcome: state, error: detailSaid(entry.detail) || 'push failed' })
}

function noMoreTries(entry: ProjectRuntime): void {
  entry.retryTries = 0
  delete entry.retryAt
}

/** Only a push that somebody asked for has a record to bring up to date. */
function recordAgain(path: string, push: Omit<LastPush, 'at'>): void {
  if (lastPushOf(path).lastPush) markLastPush(path, { at: Date.now(), ...push })
}

export function resetForTests(): void {
  disarmAllFollows()
  pushing.clear()
  givenUp.clear()
}
