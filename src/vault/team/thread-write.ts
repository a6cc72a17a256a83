import { lifetimeMs, notALifetime } from '../../base/durations.ts'
import { words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { presenceSessionOf } from '../../install/agent-names.ts'
import { noteAgentNumbers } from '../../install/kept-agent-numbers.ts'
import { threadCode } from '../cloud/team-requests.ts'
import type { Position } from '../engine/history-records.ts'
import { ZERO_HASH } from '../history/save-row.ts'
import { type BoardThread, lastOf, plainThread } from './board-records.ts'
import { keptThread, noteHeardTo, noteThreadsLanded } from './kept-threads.ts'
import {
  CALLS_MOST,
  httpThreadPost,
  pendingThreadCalls,
  refusalOf,
  spooledThreadCalls,
  spoolThreadCall,
  takeLanded,
  type WriteAnswer,
  type WriteCall,
} from './outbox.ts'
import {
  type AskedOn,
  boardCall,
  type OnBoard,
  onProjectBoard,
  onTeamBoard,
  positionOf,
  type TeamOptions,
} from './team-board.ts'
import { type ThreadTarget, targetName, type WireTarget } from './thread-target.ts'

type WriteOptions = { expires?: number | string; replyTo?: string; title?: string; person?: boolean }

type Written =
  | { ok: true; id: string; seq: number; thread: BoardThread; replayed?: true }
  | { ok: true; queued: true; waiting: number; id: string; seq: 0; thread: BoardThread }
  | Refused

/** Writes an entry in a thread of the board of a project's team. While the board is out of reach the entry waits here. */
export async function threadWrite(
  folder: string,
  target: ThreadTarget,
  text: string,
  options: WriteOptions = {},
): Promise<Written> {
  return boardWriteCore(await onProjectBoard(folder, target, problemOf(text)), text, options)
}

export async function teamThreadWrite(
  team: string,
  target: ThreadTarget,
  text: string,
  options: WriteOptions & TeamOptions = {},
): Promise<Written> {
  return boardWriteCore(await onTeamBoard(team, target, options, problemOf(text)), text, options)
}

function problemOf(text: string): string | undefined {
  return text.trim() === '' ? "say something: the entry's text" : undefined
}

async function boardWriteCore(asked: AskedOn, text: string, options: WriteOptions): Promise<Written> {
  if (!asked.ok) return asked
  const { expires } = options
  const expiresIn = expires === undefined ? undefined : lifetimeMs(expires)
  if (expiresIn === null) return notALifetime(expires!, 'an entry')
  const call = writeCall(asked, await positionOf(asked.project), text, { ...options, expiresIn })
  try {
    return await sendBehindWaiting(asked, call)
  } catch (error) {
    return refused((error as Error).message)
  }
}

function writeCall(
  { on }: OnBoard,
  position: Position | null,
  text: string,
  { replyTo, title, person, expiresIn }: WriteOptions & { expiresIn: number | undefined },
): WriteCall {
  const hasSave = position && !ZERO_HASH.test(position.revision)
  return {
    ...boardCall(on, position, { person: person ?? false }),
    text,
    at: Date.now(),
    // The vault knows no branch that was never sent.
    ...(position?.branchId && { branchName: position.branchName }),
    ...(hasSave && {
      position: { signature: position.revision.toLowerCase(), number: position.revisionNumber || null },
    }),
    ...(replyTo && { replyTo }),
    ...(expiresIn !== undefined && { expiresIn }),
    ...(title && { title }),
  }
}

/** Sends an entry after all that wait, so that a person's entries land in the order they were written. */
async function sendBehindWaiting(asked: OnBoard, call: WriteCall): Promise<Written> {
  const { team, dir } = asked
  const send = httpThreadPost(team)
  const passed = new Set<string>()
  for (;;) {
    // What the board refused stays until a drain tells of it, and is not sent again here.
    const waiting = spooledThreadCalls(dir, CALLS_MOST + passed.size)
      .filter(({ file }) => !passed.has(file))
      .slice(0, CALLS_MOST)
    const isLast = waiting.length < CALLS_MOST
    const sent = await send([...waiting.map(one => one.call), ...(isLast ? [call] : [])])
    if ('unreachable' in sent) return queue(asked, call)
    if ('error' in sent) return refused(sent.error)
    takeLanded(dir, waiting, sent.answers)
    if (isLast) {
      const answer = sent.answers[waiting.length] ?? {}
      return answer.waits ? queue(asked, call) : landed(asked, call, answer)
    }
    for (const { file } of waiting) passed.add(file)
  }
}

function queue({ dir, on }: OnBoard, call: WriteCall): Written {
  spoolThreadCall(dir, call)
  // Its writer has read what is kept here; what others write before it lands is still news.
  const kept = keptThread(dir, targetName(on))
  if (kept) noteHeardTo(dir, kept.thread.tk, lastOf(kept.entries), call)
  const waiting = pendingThreadCalls(dir)
  return { ok: true, queued: true, waiting, id: call.op, seq: 0, thread: provisionalThread(on) }
}

/** A thread that the board has yet to name. */
export function provisionalThread({ level, key, project = '', path, label = path }: WireTarget): BoardThread {
  return {
    tk: '',
    level: (level as BoardThread['level']) ?? (path ? 'file' : project ? 'project' : 'team'),
    key: key ?? (path ? `${project}:${path}` : project),
    ...(label !== undefined && { label }),
  }
}

function landed({ dir, project }: OnBoard, call: WriteCall, answer: WriteAnswer): Written {
  if (answer.ok !== true || !answer.thread) {
    return { ...refused(refusalOf(answer, 'the entry was refused')), ...threadCode({ json: answer }) }
  }
  const id = words(answer.id) ?? ''
  noteThreadsLanded(dir, [{ op: call.op, id }])
  noteHeardTo(dir, answer.thread.tk, Number(answer.seq), call)
  if (call.by === 'agent' && call.agent.session && project) {
    const session = presenceSessionOf(call.agent.client, call.agent.session)
    noteAgentNumbers(project.id, project.root, [{ session, number: answer.number }])
  }
  const thread = plainThread(answer.thread)
  return { ok: true, id, seq: Number(answer.seq), thread, ...(answer.replayed === true && { replayed: true }) }
}
