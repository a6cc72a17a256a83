import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { entriesOf } from '../../base/files-and-folders.ts'
import { readFields } from '../../base/json-file.ts'
import { asFields, memberLeft, words } from '../../base/json-of.ts'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { accountInForce, sendsFor } from '../cloud/credential.ts'
import { boardFetch, isShutOut, isUnavailable, threadError } from '../cloud/team-requests.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import type { BoardThread } from './board-records.ts'
import { heardTo, noteHeardTo, noteThreadsLanded } from './kept-threads.ts'
import { said } from './news-lines.ts'
import { type BoardCall, boardAt } from './team-board.ts'

/** An entry on its way to a thread. */
export type WriteCall = BoardCall & {
  text: string
  at: number
  branchName?: string
  position?: { signature: string; number: number | null }
  replyTo?: string
  expiresIn?: number
  title?: string
}

export type WriteAnswer = {
  ok?: unknown
  id?: unknown
  seq?: unknown
  thread?: BoardThread
  number?: unknown
  replayed?: unknown
  message?: unknown
  error?: unknown
  code?: unknown
  /** It was not taken, and is to be sent again. */
  waits?: true
}
/** `fails`: the vault is there, and failed on the calls. */
export type Sent = { answers: WriteAnswer[] } | { unreachable: string; fails?: boolean } | { error: string }
type ThreadSender = (calls: WriteCall[]) => Promise<Sent>

export type Drained = {
  sent: number
  left: number
  offline: boolean
  /** The words of each refusal. */
  refused: string[]
  /** The calls that the board refused: they wait no more, and their writer has yet to hear of it. */
  dropped: { call: WriteCall; error: string }[]
}

/** The most calls that the board takes in one request. */
export const CALLS_MOST = 64
const MOST_BATCHES = 100
const TOO_LARGE = 413

/** Sends what waits for a team's board, in the order it was written, and tells what the board refused. */
export async function drainThreadSpool(
  dir: string,
  team: string,
  send: ThreadSender = httpThreadPost(team),
): Promise<Drained> {
  let sent = 0
  const refused: string[] = []
  const dropped: Drained['dropped'] = []
  const ended = (offline = false) => ({ sent, left: pendingThreadCalls(dir), offline, refused, dropped })
  for (const one of takeDamaged(dir)) {
    refused.push(one.error)
    dropped.push(one)
  }
  for (let batch = 0; batch < MOST_BATCHES; batch++) {
    const waiting = spooledThreadCalls(dir, CALLS_MOST)
    if (waiting.length === 0) break
    const answer = await send(waiting.map(({ call }) => call))
    if ('unreachable' in answer) return ended(true)
    if ('error' in answer) {
      refused.push(answer.error)
      break
    }
    const answered = waiting.slice(0, answer.answers.length)
    takeLanded(dir, answered, answer.answers)
    for (const [index, { file, call }] of answered.entries()) {
      const one = answer.answers[index]!
      if (one.ok === true) sent++
      else if (!one.waits) {
        const error = refusalOf(one)
        refused.push(error)
        dropped.push({ call, error })
        if (call.by === 'person') keepRefused(file, readFields(file), error)
        else takeOut(file)
      }
    }
    if (answered.length === 0) break
  }
  return ended()
}

/** Sends the posts that wait for the board of a project's team; null when none does. */
export async function sendWaitingPosts(folder: string): Promise<Drained | null> {
  const project = tagsRoot(folder)
  const board = project.ok ? await boardAt(project) : project
  if (!board.ok || pendingThreadCalls(board.dir) === 0) return null
  return drainThreadSpool(board.dir, board.team)
}

/** Tells of posts that were written here by another account than the one signed in. */
export async function othersPostsWait(folder: string): Promise<string | undefined> {
  const project = tagsRoot(folder)
  const board = project.ok ? await boardAt(project) : project
  const count = board.ok ? threadCallsOfOthers(board.dir) : 0
  if (count === 0) return undefined
  const posts = count === 1 ? '1 post waits' : `${count} posts wait`
  return `${posts} on this computer for another account: nothing of that goes out before it is signed in here again`
}

/**
 * Tells the writer of posts that waited which of them the board did not take, with their texts, as an agent's is
 * kept nowhere else now, and whether any wait on.
 */
export function postsNotSent({ dropped, refused, left, offline }: Drained): string[] {
  const told = dropped.map(({ call, error }) => `a post that waited was refused (${said(error)}): "${said(call.text)}"`)
  const why = offline
    ? 'the vault cannot be reached'
    : refused.length > dropped.length
      ? said(refused.at(-1))
      : undefined
  const posts = left === 1 ? '1 post waits' : `${left} posts wait`
  return why ? [...told, `${posts} on this computer: ${why}`] : told
}

/** Remembers the calls that the board took, and takes them out of the outbox. */
export function takeLanded(dir: string, calls: SpooledCall[], answers: WriteAnswer[]): void {
  const landed = calls.flatMap(({ file, call }, index) => {
    const { ok, id, seq, thread } = answers[index] ?? {}
    return ok === true ? [{ file, call, op: call.op, id: words(id) ?? '', seq: Number(seq), tk: thread?.tk ?? '' }] : []
  })
  noteThreadsLanded(dir, landed)
  for (const { file, call, seq, tk } of landed) {
    // Others may have written between, which nobody here has read.
    if (heardTo(dir, tk, call) === undefined) noteHeardTo(dir, tk, seq, call)
    takeOut(file)
  }
}

/** Where a call cannot be taken out, as another process reads it, it is sent again and the board answers as before. */
function takeOut(file: string): void {
  try {
    rmSync(file, { force: true })
  } catch {}
}

/** It waits no more, and lies here until the person who wrote it has taken it back. */
function keepRefused(file: string, call: object, refused: string): void {
  try {
    replaceFile(file, JSON.stringify({ ...call, refused }))
  } catch {
    takeOut(file)
  }
}

/** What is left of calls whose files were cut short or written over: nobody can send them, and their writers should hear. */
function takeDamaged(dir: string): Drained['dropped'] {
  return [...waitingIn(dir)].flatMap(({ file, call }) => {
    const json = call.op === undefined ? readableText(file) : undefined
    if (json === undefined) return []
    const [at = '', op = ''] = /^(\d+)-(.*)\.json$/.exec(basename(file))?.slice(1) ?? []
    const left = {
      op,
      on: asFields(memberLeft(json, 'on')),
      text: words(memberLeft(json, 'text')) ?? '',
      at: Number(at),
    }
    if (left.text === '' || memberLeft(json, 'by') === 'agent') takeOut(file)
    else keepRefused(file, { ...left, by: 'person' }, DAMAGED)
    return [{ call: { ...left, by: 'person' as const }, error: DAMAGED }]
  })
}

const DAMAGED = 'its file on this computer was damaged'

export function refusalOf({ message, error }: WriteAnswer, otherwise = 'refused'): string {
  return words(message) ?? words(error) ?? otherwise
}

/** Puts a call into the outbox. Throws when it could not be written. */
export function spoolThreadCall(dir: string, call: WriteCall): void {
  mkdirSync(outboxIn(dir), { recursive: true })
  const last = Number.parseInt(spooledNames(dir).at(-1) ?? '', 10)
  // The clock was set back when the last one lies in the future.
  const at = last > Date.now() ? last + 1 : call.at
  const name = `${String(at).padStart(15, '0')}-${call.op}.json`
  replaceFile(join(outboxIn(dir), name), JSON.stringify({ ...call, account: accountInForce() }))
}

type SpooledCall = { file: string; call: WriteCall }

/** The oldest calls that wait; a file that cannot be read is passed over. */
export function spooledThreadCalls(dir: string, most: number): SpooledCall[] {
  const calls: SpooledCall[] = []
  for (const { file, call } of waitingIn(dir)) {
    if (calls.length === most) break
    if (typeof call.op === 'string') calls.push({ file, call: call as WriteCall })
  }
  return calls
}

export function pendingThreadCalls(dir: string): number {
  // Asked all the time, and most boards never had a call.
  return existsSync(outboxIn(dir)) ? [...waitingIn(dir)].length : 0
}

/** How many wait for another account, which has to be signed in again. */
function threadCallsOfOthers(dir: string): number {
  return [...lyingIn(dir)].filter(({ isOurs, refused }) => !isOurs && refused === undefined).length
}

/** What a person wrote about a project that did not reach the board; `refused` says why it never will. */
export type UnsentPost = { id: string; path?: string; text: string; refused?: string }

export function unsentPosts(dir: string, project: string | undefined): UnsentPost[] {
  return [...lyingIn(dir)].flatMap(({ call: { op, on, by, text }, isOurs, refused }) =>
    isOurs && by === 'person' && op && text && on?.project === project
      ? [{ id: op, ...(on?.path !== undefined && { path: on.path }), text, ...(refused !== undefined && { refused }) }]
      : [],
  )
}

/** Takes a refused post out of the outbox; false where there is none of this id. */
export function takeBackRefused(dir: string, id: string): boolean {
  const found = [...lyingIn(dir)].find(({ call, refused }) => refused !== undefined && call.op === id)
  if (found) takeOut(found.file)
  return found !== undefined
}

/** What waits for whoever is signed in: calls of another account would go out in the wrong name. */
function* waitingIn(dir: string): Generator<Lying> {
  for (const one of lyingIn(dir)) if (one.isOurs && one.refused === undefined) yield one
}

type Lying = { file: string; call: Partial<WriteCall>; isOurs: boolean; refused: string | undefined }

function* lyingIn(dir: string): Generator<Lying> {
  for (const name of spooledNames(dir)) {
    const file = join(outboxIn(dir), name)
    const { account, refused, ...call } = readFields(file)
    yield { file, call, isOurs: typeof account !== 'string' || sendsFor(account), refused: words(refused) }
  }
}

/** What sends calls to a team's board. */
export function httpThreadPost(team: string): ThreadSender {
  return pastFailing(async calls => {
    try {
      const answer = await boardFetch(team, { method: 'POST', body: { calls } })
      if (isUnavailable(answer)) {
        return { unreachable: `the vault answered ${answer.status}`, fails: answer.status === 500 }
      }
      if (answer.status === TOO_LARGE) {
        const message = threadError(answer)
        return calls.length > 1 ? { unreachable: message, fails: true } : { answers: [{ message }] }
      }
      const { answers } = asFields(answer.json)
      if (answer.status !== 200 || !Array.isArray(answers)) return { error: threadError(answer) }
      return { answers: answers.map(asFields) }
    } catch (error) {
      const { message } = error as Error
      return isShutOut(message) ? { error: message } : { unreachable: message }
    }
  })
}

/**
 * A vault that fails on one post for good would have all others wait with it: they go one by one then, and it alone
 * stays. One that fails on two in a row is in trouble itself.
 */
export function pastFailing(send: ThreadSender): ThreadSender {
  return async calls => {
    const sent = await send(calls)
    if (!('unreachable' in sent && sent.fails) || calls.length < 2) return sent
    const answers: WriteAnswer[] = []
    for (const call of calls) {
      const one = await send([call])
      if ('answers' in one) answers.push(one.answers[0] ?? {})
      else if ('error' in one || !one.fails) return one
      else if (answers.at(-1)?.waits) return sent
      else answers.push({ waits: true, message: one.unreachable })
    }
    return { answers }
  }
}

function spooledNames(dir: string): string[] {
  const names = entriesOf(outboxIn(dir)).map(({ name }) => name)
  return names.filter(name => name.endsWith('.json')).sort()
}

function outboxIn(dir: string): string {
  return join(dir, 'outbox')
}
