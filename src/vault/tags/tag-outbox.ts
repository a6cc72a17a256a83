import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { LockNotHad, withHeldFileLock } from '../../base/file-lock.ts'
import { entriesOf } from '../../base/files-and-folders.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { jsonOf, memberLeft, textsIn } from '../../base/json-of.ts'
import { readableText } from '../../base/readable-text.ts'
import type { Refused } from '../../base/refused.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { savedPlace } from '../../base/stored-path.ts'
import { byText } from '../../base/texts.ts'
import { accountInForce, sendsFor } from '../cloud/credential.ts'
import { DOT } from '../engine/vault-paths.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { lastPushOf } from '../projects/push-records.ts'
import { refreshProjectTags } from './read-tags.ts'
import { noteMissing, noteRefused, refusedSince } from './refused-tags.ts'
import { keepChangedTags } from './tag-changes.ts'
import { tagIO } from './tag-link.ts'
import type { BatchFailure, TagAnswer, TagCall, TagIO } from './tag-records.ts'

export const SPOOL = 'velloran-tag-spool'
/** The least time between two batches, whichever processes send them. */
const TAG_BATCH_GAP_MS = 1000
const CALL_WAIT_MS = 120_000
/** How long a caller leaves the sending to the background service that took it on. */
const HANDOFF_WAIT_MS = 15_000
const MAX_CALLS = 64
const MAX_BATCH_PATHS = 20_000
const LOOK_MS = 15
const AGAIN_MS = 500
/** Who took this long to fail gave no answer, and would not at once. */
const SILENT_MS = 5000
const UNREAD_MS = 600_000
const GIVE_UP_MS = 86_400_000

const NOT_SIGNED_IN = /sign in|refused a fresh token/i
const LASTING = /sign in|refused a fresh token|no such project/i
const QUEUED: TagAnswer = { ok: true, changed: 0, items: [], missing: [], queued: true }

/** A call with the account that made it, and since when the saves wait that it must follow. */
type SpooledCall = TagCall & { account?: string; behind?: number }
type Offline = { at: number; error: string; ops: string[]; failsSince?: number | undefined }

/**
 * Sends a call of tags with those of every other process of this machine, and waits for its answer. Out of reach of the
 * vault the call is answered as queued: it stays on the disk, and lands in its turn when a later call or the background
 * service is through.
 */
export async function batchedTagCall(io: TagIO, call: TagCall, gapMs = TAG_BATCH_GAP_MS): Promise<TagAnswer> {
  const spool = tagSpoolOf(io.root)
  mkdirSync(spool, { recursive: true })
  spoolCall(spool, call)
  const handed = (await io.handoff?.().catch(() => false)) ?? false
  const mayLeadAt = handed ? Date.now() + HANDOFF_WAIT_MS : 0
  for (const end = Date.now() + CALL_WAIT_MS; Date.now() < end; ) {
    const answer = takeAnswer(spool, call.op)
    if (answer) return answer
    if (offlineIn(spool)?.ops.includes(call.op)) return queued(spool, call.op)
    let hasSent = false
    if (Date.now() >= mayLeadAt)
      await tryLead(spool, async () => {
        hasSent = (await lead(io, spool, gapMs)) !== null
      })
    // There may be nothing that can be sent now, for as long as a save before it is not.
    if (!hasSent) await wait(LOOK_MS)
  }
  if (existsSync(join(spool, `${call.op}.call.json`))) return queued(spool, call.op)
  const taken = "the tag call's answer was taken by another process; ask for the tags again"
  return takeAnswer(spool, call.op) ?? { ok: false, error: taken }
}

/** Leaves a call behind all that wait: they are sent in the order of their files' times, and clocks are set back. */
function spoolCall(spool: string, call: TagCall): void {
  const lastMs = Number(waitingFiles(spool).at(-1)?.at ?? 0) / 1e6
  const file = join(spool, `${call.op}.call.json`)
  replaceFile(file, JSON.stringify({ ...call, account: accountInForce() } satisfies SpooledCall))
  if (lastMs < Date.now()) return
  const at = (lastMs + 1) / 1000
  try {
    utimesSync(file, at, at)
  } catch {
    // Somebody has sent it already.
  }
}

/** How many calls of a project wait to be sent. */
export function pendingTagCalls(root: string): number {
  return waitingCalls(root).length
}

/** Whether any of them waits for nothing but the vault. */
export function canSendTagCalls(root: string): boolean {
  return callsToSend(root).length > 0
}

export type Drained = {
  sent: number
  left: number
  offline: boolean
  /** The words of each refusal of a call that somebody was told would land. */
  refused: string[]
}

/** Sends what waits in a project. */
export async function drainTagSpool(
  io: TagIO,
  { maxBatches = 100, gapMs = TAG_BATCH_GAP_MS }: { maxBatches?: number; gapMs?: number } = {},
): Promise<Drained> {
  const spool = tagSpoolOf(io.root)
  if (pendingTagCalls(io.root) === 0) return { sent: 0, left: 0, offline: false, refused: [] }
  const startedAt = Date.now()
  let sent = 0
  for (let batch = 0; batch < maxBatches && canSendTagCalls(io.root); batch++) {
    let landed: number | null = null
    await tryLead(spool, async () => {
      landed = await lead(io, spool, gapMs)
    })
    if (landed === null) break
    sent += landed
  }
  const refused = refusedSince(io.root, startedAt)
  return { sent, left: pendingTagCalls(io.root), offline: offlineIn(spool) !== null, refused }
}

export function tagSpoolOf(root: string): string {
  return join(resolve(root), DOT, SPOOL)
}

function offlineIn(spool: string): Offline | null {
  const found = readJsonOr<Partial<Offline> | null>(join(spool, 'offline.json'), null)
  return Array.isArray(found?.ops) ? (found as Offline) : null
}

/** A call's answer, which is gone once it is read. */
function takeAnswer(spool: string, op: string): TagAnswer | null {
  const file = join(spool, `${op}.answer.json`)
  const answer = readJsonOr<TagAnswer | null>(file, null)
  if (answer) rmSync(file, { force: true })
  return answer
}

/**
 * Tells the caller that the call waits. It is marked first: from then on nobody hears its answer, so that a refusal
 * must be kept for the next who asks.
 */
function queued(spool: string, op: string): TagAnswer {
  const mark = markOf(spool, op)
  writeFileSync(mark, '')
  const answer = takeAnswer(spool, op)
  if (!answer && existsSync(join(spool, `${op}.call.json`))) return QUEUED
  const late = answer ?? takeAnswer(spool, op)
  rmSync(mark, { force: true })
  return late ?? QUEUED
}

function markOf(spool: string, op: string): string {
  return join(spool, `${op}.queued`)
}

/** Does the leader's work unless another caller does; only one leads a copy's calls, of all processes. */
async function tryLead(spool: string, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await withHeldFileLock(join(spool, 'leader'), work, 0)
    return true
  } catch (error) {
    if (error instanceof LockNotHad) return false
    throw error
  }
}

/** Sends one batch, leaves each call its answer, and says how many landed; null without a batch, or a vault for it. */
async function lead(io: TagIO, spool: string, gapMs: number): Promise<number | null> {
  if (!canSendTagCalls(io.root)) return null
  const { at = 0 } = readJsonOr<{ at?: number }>(join(spool, 'last-sent'), {})
  // After a change of the clock the last batch may lie in the future.
  await wait(Math.min(gapMs, Math.max(0, at + gapMs - Date.now())))
  // In a folder that somebody sent, a link there could lead to anything of the person's.
  sweepUnread(savedPlace(io.root, `${DOT}/${SPOOL}`))
  const waiting = callsToSend(io.root)
  const calls = firstBatch(waiting)
  if (calls.length === 0) return null
  replaceFile(join(spool, 'last-sent'), JSON.stringify({ at: Date.now(), calls: calls.length }), { flush: false })
  const askedAt = performance.now()
  let answers = await io.postTagCalls(calls)
  const isSilent = performance.now() - askedAt > SILENT_MS
  if ('error' in answers && !LASTING.test(answers.error) && !isSilent) {
    await wait(AGAIN_MS)
    answers = await io.postTagCalls(calls)
  }
  if ('error' in answers) return failBatch(io.root, spool, waiting, calls, answers) ? 0 : null
  rmSync(join(spool, 'offline.json'), { force: true })
  const none: TagAnswer = { ok: false, error: 'the vault gave no answer to this call' }
  const answered = calls.map((call, index) => ({ call, answer: answers[index] ?? none }))
  for (const { call, answer } of answered) settle(io.root, spool, call, answer)
  return answered.filter(hasLanded).length
}

/** Of a call on files that the vault does not have nothing lands. */
function hasLanded({ call: { paths, saves = [] }, answer }: { call: TagCall; answer: TagAnswer }): boolean {
  return answer.ok && (answer.missing.length === 0 || answer.missing.length < paths.length + saves.length)
}

/** Whether the calls may be tried again at once. */
function failBatch(
  root: string,
  spool: string,
  waiting: TagCall[],
  batch: TagCall[],
  { error, unreachable, defect }: BatchFailure,
): boolean {
  const at = Date.now()
  const failsSince = defect ? (offlineIn(spool)?.failsSince ?? at) : undefined
  // Calls on which the vault itself fails all day would hold up those behind them for ever.
  if (unreachable && at - (failsSince ?? at) < GIVE_UP_MS) {
    // The calls behind the batch can't land before it does.
    const ops = waiting.map(({ op }) => op)
    replaceFile(join(spool, 'offline.json'), JSON.stringify({ at, error, ops, failsSince } satisfies Offline))
    return false
  }
  // Who was told that a call waits was promised that it lands: it goes on waiting for the next sign-in.
  const signedOut = NOT_SIGNED_IN.test(error)
  for (const call of signedOut ? waiting : batch) {
    if (!signedOut || !wasQueued(spool, call.op)) settle(root, spool, call, { ok: false, error })
  }
  if (!signedOut) rmSync(join(spool, 'offline.json'), { force: true })
  return !signedOut
}

function wasQueued(spool: string, op: string): boolean {
  return existsSync(markOf(spool, op)) || (offlineIn(spool)?.ops.includes(op) ?? false)
}

/** Leaves a call its answer. A refusal that its caller no longer waits for is kept for whoever asks next. */
function settle(root: string, spool: string, call: TagCall, answer: TagAnswer): void {
  replaceFile(join(spool, `${call.op}.answer.json`), JSON.stringify(answer), { flush: false })
  if (existsSync(markOf(spool, call.op))) {
    if (answer.ok) {
      keepChangedTags(root, call, answer)
      keepMissing(root, spool, call, answer.missing)
    } else noteRefused(root, { ...call, account: callIn(join(spool, `${call.op}.call.json`))?.account }, answer.error)
    rmSync(join(spool, `${call.op}.answer.json`), { force: true })
  }
  rmSync(join(spool, `${call.op}.call.json`), { force: true })
  rmSync(markOf(spool, call.op), { force: true })
}

/**
 * Files that the vault does not have yet may be in saves that are still to be sent: the words on them wait for those.
 * The call has a new id, as the vault answers each only once.
 */
function keepMissing(root: string, spool: string, call: TagCall, missing: string[]): void {
  if (call.add.length + (call.set?.length ?? 0) === 0) return
  const isHere = (path: string) => existsSync(join(root, path))
  const [paths, gone] = [missing.filter(isHere), missing.filter(path => call.paths.includes(path) && !isHere(path))]
  const { unsentSince } = lastPushOf(root)
  const made = join(spool, `${call.op}.call.json`)
  const { account } = callIn(made) ?? {}
  if (gone.length > 0) noteRefused(root, { ...call, paths: gone, account }, 'deleted meanwhile')
  if (paths.length === 0) return
  if (unsentSince === null) {
    noteMissing(root, { ...call, paths, account })
    return
  }
  const at = statSync(made, { throwIfNoEntry: false })?.mtime ?? new Date()
  const op = randomUUID()
  const file = join(spool, `${op}.call.json`)
  writeFileSync(markOf(spool, op), '')
  replaceFile(file, JSON.stringify({ ...call, op, paths, account, behind: unsentSince } satisfies SpooledCall))
  utimesSync(file, at, at)
}

/** Removes answers whose callers are gone, and what a process that died was writing. */
function sweepUnread(spool: string): void {
  for (const { name } of entriesOf(spool)) {
    if (!/\.answer\.json$|\.tmp$/.test(name)) continue
    const file = join(spool, name)
    const found = statSync(file, { throwIfNoEntry: false })
    if (found && Date.now() - found.mtimeMs > UNREAD_MS) rmSync(file, { force: true })
  }
}

/** Those that do not wait for saves to be sent first. */
function callsToSend(root: string): TagCall[] {
  return waitingCalls(root).flatMap(({ behind, ...call }) =>
    behind && behind === lastPushOf(root).unsentSince ? [] : [call],
  )
}

/** Every call that waits for whoever is signed in, in the order in which they were made. */
function waitingCalls(root: string): Omit<SpooledCall, 'account'>[] {
  const spool = tagSpoolOf(root)
  // Those of another account would go out in the wrong name.
  const mine = accountInForce()
  return waitingFiles(spool).flatMap(({ name }) => {
    const file = join(spool, name)
    const { account = mine, ...call } = callIn(file) ?? takeDamaged(root, file) ?? {}
    if (!('op' in call)) return []
    return account === mine || sendsFor(account) ? [call] : []
  })
}

function waitingFiles(spool: string): { name: string; at: bigint }[] {
  const files = entriesOf(spool).flatMap(({ name }) => {
    const found = name.endsWith('.call.json') && statSync(join(spool, name), { throwIfNoEntry: false, bigint: true })
    return found ? [{ name, at: found.mtimeNs }] : []
  })
  return files.sort((a, b) => (a.at < b.at ? -1 : a.at > b.at ? 1 : byText(a.name, b.name)))
}

function callIn(file: string): SpooledCall | null {
  const call = jsonOf(readableText(file) ?? '') as SpooledCall | null
  // Its answer is written, and removed, under the name that it gives itself.
  return call && `${call.op}.call.json` === basename(file) && Array.isArray(call.paths) ? call : null
}

/** Of a file that was cut short or written over nothing can be sent: whoever made the call hears what is left of it. */
function takeDamaged(root: string, file: string): null {
  const json = readableText(file)
  if (json === undefined) return null
  const [paths, add, remove] = ['paths', 'add', 'remove'].map(name => textsIn(memberLeft(json, name)))
  noteRefused(root, { op: '', paths: paths!, add: add!, remove: remove! }, 'its file on this computer was damaged')
  rmSync(file, { force: true })
  return null
}

function firstBatch(waiting: TagCall[]): TagCall[] {
  let paths = 0
  const end = waiting.slice(0, MAX_CALLS).findIndex((call, index) => {
    paths += call.paths.length
    return index > 0 && paths > MAX_BATCH_PATHS
  })
  return waiting.slice(0, end < 0 ? MAX_CALLS : end)
}

/** Sends the changes of a project's tags that wait for the vault. */
export async function sendWaitingTags(folder: string): Promise<({ ok: true } & Drained) | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const drained = await drainTagSpool(tagIO(project.root, project.id))
  // The kept tags, which are read next, lack what was sent.
  if (drained.sent > 0) await refreshProjectTags(folder)
  return { ok: true, ...drained }
}
