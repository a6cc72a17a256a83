/*
 * Takes what clients write to a team's board: a body with calls is a batch of new entries, one
 * without is a single change handed to changeBoard. Both ways pass through once, which looks up
 * the call's op, acts, and keeps the answer, all inside one immediate transaction. One BoardNews
 * gathers what happened and is rung after the transaction has returned, so a throw rings nothing.
 */
import { LIFETIMES } from '../../../src/base/duration.ts'
import { BoardNews } from '../board-news.ts'
import { branchOnBoard, placeOf, projectOfPlace } from '../board-places.ts'
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { batchOf, type Call } from '../http/batch.ts'
import { agentWords, noteAgent } from '../named-agent.ts'
import { tellNumber } from '../presence.ts'
import { agentNumber, giveAgentNumber } from '../state/agent-numbers.ts'
import { answerOf, keepAnswer } from '../state/answered.ts'
import {
  type Author,
  hideAllEntries,
  noteChange,
  type Place,
  type Thread,
  threadAt,
  writeEntry,
} from '../state/board.ts'
import { changeBoard } from './board-changes.ts'
import { lifeOf } from './board-life.ts'
import type { OnBoard } from './board-rights.ts'

/** Takes a batch of entries, or one change of what was written, each once however often it comes, and rings the news. */
export function writeBoard(cloud: Cloud, ask: Ask, on: OnBoard): Answer {
  const news = new BoardNews()
  const answer = ask.body.calls === undefined ? writeOne(cloud, on, ask.body, news) : writeBatch(cloud, on, ask, news)
  news.ring(cloud, on.team)
  return answer
}

function writeOne(cloud: Cloud, on: OnBoard, call: Call, news: BoardNews): Answer {
  return cloud.state.transaction(() => once(cloud, on, call, () => changeBoard(cloud, on, call, news))).immediate()
}

function writeBatch(cloud: Cloud, on: OnBoard, ask: Ask, news: BoardNews): Answer {
  const batch = batchOf(ask)
  if (!batch.ok) return batch.answer
  // A refused call adds its refusal to answers and leaves the others standing; it takes a throw to
  // undo the batch.
  const write = () => batch.calls.map(call => once(cloud, on, call, () => post(cloud, on, call, news)).json)
  return ok({ answers: cloud.state.transaction(write).immediate() })
}

function once(cloud: Cloud, { team }: OnBoard, call: Call, act: () => Answer): Answer {
  const op = text(call.op)
  if (op === '') return refuse(400, 'bad_request', 'a call carries an id of its own, op')
  const known = answerOf(cloud.state, team, op)
  if (known !== undefined) return ok({ ...(known as object), replayed: true })
  const answer = act()
  // Refusals are not kept, so a refused call may come again with the same op and is tried afresh.
  // A kept answer comes back with replayed: true, and act is not run.
  if (answer.status === 200) keepAnswer(cloud.state, team, op, answer.json)
  return answer
}

/** Writes one entry. */
function post(cloud: Cloud, on: OnBoard, call: Call, news: BoardNews): Answer {
  const { team, account } = on
  const place = placeOf(cloud, team, (call.on ?? {}) as Record<string, unknown>, text(call.branch) || null)
  if (!place) return refuse(404, 'not_found', 'no such project on this board')
  if (text(call.text) === '') return refuse(400, 'bad_request', 'an entry has a text')
  const ends = lifeOf(call)
  if (ends === 'bad') return refuse(400, 'bad_time', `an entry lasts ${LIFETIMES}`)
  // The refusals stand above this line because reopened already writes: a bad call must not revive
  // a deleted thread.
  const thread = reopened(cloud, team, threadAt(cloud.state, team, place, now(cloud)), news)
  const title = text(call.title)
  // An empty title leaves the old one. The thread object itself is changed, so writeEntry and the
  // answer both get the new title.
  if (title !== '' && title !== thread.meta.title) {
    thread.meta = { ...thread.meta, title }
    news.meta(thread.tk, { title })
  }
  const author = authorOf(cloud, on, call)
  // expires counts from arrival, not from at: an entry written at 1000 that arrives at 5000 with a
  // life of 60000 ends at 65000.
  const written = {
    account: account.id,
    // What waited on a computer comes late, and keeps its time.
    at: typeof call.at === 'number' ? call.at : now(cloud),
    text: String(call.text),
    author,
    ...whereWritten(cloud, team, place, call),
    ...(typeof call.replyTo === 'string' && { replyTo: call.replyTo }),
    ...(ends !== undefined && { expires: now(cloud) + ends }),
  }
  const entry = writeEntry(cloud.state, team, thread, written)
  news.entry(thread, entry)
  const project = projectOfPlace(place)
  if (project !== undefined && call.by === 'agent') noteAgent(cloud, project, agentWords(call.agent), 'post')
  const number = author.number === undefined ? {} : { number: author.number }
  return ok({ id: entry.id, seq: entry.seq, thread, ...number })
}

/** Writing to a thread that was deleted begins it anew; one that came to its end goes on. */
function reopened(cloud: Cloud, team: string, thread: Thread, news: BoardNews): Thread {
  if (!thread.hidden) return thread
  // The hidden in meta marks a deletion, while thread.hidden also covers a thread that ran out.
  // After a deletion the old entries are hidden and the pins dropped; after an end both stay. The
  // old end goes in both cases, since a past one would end the thread again.
  const { hidden, expires: _, ...meta } = thread.meta
  if (hidden) hideAllEntries(cloud.state, team, thread.tk)
  noteChange(cloud.state, team, thread.tk, true)
  news.reread(thread.tk)
  return { ...thread, meta, pinned: hidden ? [] : thread.pinned, hidden: false }
}

/** The branch and the save at which its writer stood. Readers print the branch's name, so there always is one. */
function whereWritten(cloud: Cloud, team: string, place: Place, call: Call) {
  const found = branchOnBoard(cloud, team, place, text(call.branch))
  const main = cloud.vault.repository(projectOfPlace(place) ?? '')?.branch('main')
  // Falls back from the named branch to the project's main, then to the bare id that was sent,
  // under the name main.
  const { id, name } = found?.branch ?? main ?? { id: text(call.branch), name: 'main' }
  const { signature, number } = (call.position ?? {}) as Record<string, unknown>
  if (typeof signature !== 'string') return { branch: { id, name } }
  const project = found?.project ?? projectOfPlace(place)
  const known = project === undefined ? undefined : cloud.vault.repository(project)?.save(signature)?.number
  // The number sent with the call wins, then the vault's number for that signature, then null.
  const save = { signature, number: typeof number === 'number' ? number : (known ?? null) }
  return { branch: { id, name }, save }
}

/** A person is known by the token; an agent says who it is, and whose it is follows from the token. */
function authorOf(cloud: Cloud, { team, account }: OnBoard, call: Call): Author {
  if (call.by !== 'agent') return { kind: 'person', name: account.name }
  const agent = agentWords(call.agent)
  const { client, session } = agent
  if (session === undefined) return { kind: 'agent', ...agent, of: account.name }
  // Must be asked before giveAgentNumber, which makes the session known; tellNumber thus runs just
  // for a new session.
  const isNew = agentNumber(cloud.state, team, client, session) === undefined
  const number = giveAgentNumber(cloud.state, team, client, session)
  if (isNew) tellNumber(cloud, team, client, session)
  return { kind: 'agent', ...agent, number, of: account.name }
}
