/*
 * Takes what clients send to a team's board: new entries in a batch, or one change of a thread or
 * post that is already there. A request runs inside one immediate SQLite transaction, and its
 * calls pass through `once`, which looks for an earlier answer before any work is done. The work
 * finds the place, reads the thread, writes rows and puts the same facts into a BoardNews shared
 * by the whole request. The news is rung after the transaction has returned, so nobody hears of a
 * write that was rolled back. Refusals are returned, not thrown, so they undo nothing and must
 * come before the first write.
 */
import { LIFETIMES, lifetimeMs } from '../../src/base/durations.ts'
import { agentNumber, agentWords, giveAgentNumber, noteAgent, tellNumber } from './agents.ts'
import { branchOnBoard, byBoard, type OnBoard, placeOf, projectOfPlace } from './board.ts'
import {
  type Author,
  type Entry,
  entryIn,
  eraseEntry,
  hideAllEntries,
  holdsOthers,
  keepThread,
  noteChange,
  type Place,
  setEntryEnd,
  setEntryHidden,
  type Thread,
  threadAt,
  type Written,
  writeEntry,
} from './board-threads.ts'
import { type Cloud, now } from './cloud-context.ts'
import { answerOf, keepAnswer } from './cloud-state.ts'
import { type Answer, type Ask, batchOf, type Call, ok, refuse, text } from './http/answer.ts'
import type { Route } from './http/routes.ts'

export const boardWrites: Route[] = [byBoard('POST', writeBoard)]

/** Takes a batch of entries, or one change of what was written, each once however often it comes, and rings the news. */
function writeBoard(cloud: Cloud, ask: Ask, on: OnBoard): Answer {
  const news = new BoardNews()
  const answer = ask.body.calls === undefined ? writeOne(cloud, on, ask.body, news) : writeBatch(cloud, on, ask, news)
  news.ring(cloud, on.team)
  return answer
}

function writeOne(cloud: Cloud, on: OnBoard, call: Call, news: BoardNews): Answer {
  // An immediate transaction takes the write lock at its start, so no other writer gets between
  // looking up the op, reading the newest number and writing the next one.
  return cloud.state.transaction(() => once(cloud, on, call, () => changeBoard(cloud, on, call, news))).immediate()
}

function writeBatch(cloud: Cloud, on: OnBoard, ask: Ask, news: BoardNews): Answer {
  const batch = batchOf(ask)
  if (!batch.ok) return batch.answer
  // A refused call gives its refusal as its own item in `answers`, and the calls around it still
  // land. An exception takes back the whole batch, kept answers included.
  const write = () => batch.calls.map(call => once(cloud, on, call, () => post(cloud, on, call, news)).json)
  return ok({ answers: cloud.state.transaction(write).immediate() })
}

function once(cloud: Cloud, { team }: OnBoard, call: Call, act: () => Answer): Answer {
  const op = text(call.op)
  if (op === '') return refuse(400, 'bad_request', 'a call carries an id of its own, op')
  const known = answerOf(cloud.state, team, op)
  // A repeat skips `act`, so it writes nothing and adds nothing to the news.
  if (known !== undefined) return ok({ ...(known as object), replayed: true })
  const answer = act()
  // Refusals are not kept: the same op may be sent again and is then judged afresh. The answer is
  // stored in the transaction of the write itself, so a crash leaves both or neither.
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
  const thread = reopened(cloud, team, threadAt(cloud.state, team, place, now(cloud)), news)
  const title = text(call.title)
  if (title !== '' && title !== thread.meta.title) {
    thread.meta = { ...thread.meta, title }
    // The title reaches the disk with `writeEntry` below, which keeps the thread before it adds
    // the entry. The news is told here only if the title differs from the kept one.
    news.meta(thread.tk, { title })
  }
  const author = authorOf(cloud, on, call)
  const written = {
    account: account.id,
    // What waited on a computer comes late, and keeps its time. A clock may be ahead.
    at: Math.min(typeof call.at === 'number' ? call.at : now(cloud), now(cloud)),
    text: String(call.text),
    author,
    ...whereWritten(cloud, team, place, call),
    ...(typeof call.replyTo === 'string' && { replyTo: call.replyTo }),
    ...(ends !== undefined && { expires: now(cloud) + ends }),
  }
  const entry = writeEntry(cloud.state, team, thread, written)
  // `writeEntry` has taken the account off and sets no `mine`, so the same entry can be rung to
  // every listener.
  news.entry(thread, entry)
  const project = projectOfPlace(place)
  if (project !== undefined && call.by === 'agent') noteAgent(cloud, project, agentWords(call.agent), 'post')
  const number = author.number === undefined ? {} : { number: author.number }
  return ok({ id: entry.id, seq: entry.seq, thread, ...number })
}

/** Writing to a thread that was deleted begins it anew; one that came to its end goes on. */
function reopened(cloud: Cloud, team: string, thread: Thread, news: BoardNews): Thread {
  if (!thread.hidden) return thread
  const { hidden, expires: _, ...meta } = thread.meta
  // This has to run before the new entry is written, or that entry would be hidden with the old
  // ones. Deleting a thread leaves its entries unmarked; they are marked here, when somebody
  // writes again. A thread that merely ended keeps its entries and pins.
  if (hidden) hideAllEntries(cloud.state, team, thread.tk)
  // The change takes the next number and the entry that follows takes the one after it. The `true`
  // lets a reader who catches up later learn that the old end is gone.
  noteChange(cloud.state, team, thread.tk, true)
  news.reread(thread.tk)
  return { ...thread, meta, pinned: hidden ? [] : thread.pinned, hidden: false }
}

/** The branch, also one that was never sent, and the save at which its writer stood. Readers print the branch's name. */
function whereWritten(cloud: Cloud, team: string, place: Place, call: Call) {
  const found = branchOnBoard(cloud, team, place, text(call.branch))
  const main = cloud.vault.repository(projectOfPlace(place) ?? '')?.branch('main')
  const unsent = text(call.branch) && text(call.branchName) && { id: text(call.branch), name: text(call.branchName) }
  // A branch known to the vault wins, with the vault's name for it. Next comes what the call says,
  // if it gives both id and name; if either is empty, `unsent` is an empty string and the
  // project's main branch is taken.
  const { id, name } = found?.branch || unsent || (main ?? { id: text(call.branch), name: 'main' })
  const { signature, number } = (call.position ?? {}) as Record<string, unknown>
  if (typeof signature !== 'string') return { branch: { id, name } }
  // At the team's own thread the place names no project, so the save is looked up in the project
  // where the branch was found. If neither gives one, the number is the call's own or null.
  const project = found?.project ?? projectOfPlace(place)
  const known = project === undefined ? undefined : cloud.vault.repository(project)?.save(signature)?.number
  const save = { signature, number: typeof number === 'number' ? number : (known ?? null) }
  return { branch: { id, name }, save }
}

/** A person is known by the token; an agent says who it is, and whose it is follows from the token. */
function authorOf(cloud: Cloud, { team, account }: OnBoard, call: Call): Author {
  if (call.by !== 'agent') return { kind: 'person', name: account.name }
  const agent = agentWords(call.agent)
  const { client, session } = agent
  if (session === undefined) return { kind: 'agent', ...agent, of: account.name }
  // Asked before the number is given, so that `tellNumber` runs only for a session that had none.
  const isNew = agentNumber(cloud.state, team, client, session) === undefined
  const number = giveAgentNumber(cloud.state, team, client, session)
  if (isNew) tellNumber(cloud, team, client, session)
  // `of` stands after the spread, so the account behind the token wins over anything the agent
  // says of itself.
  return { kind: 'agent', ...agent, number, of: account.name }
}

/** How long an entry or a thread is to last; undefined for good. */
function lifeOf({ expiresIn }: Call): number | undefined | 'bad' {
  if (expiresIn === undefined || expiresIn === null) return undefined
  // Anything but a number is bad, and so is a number for which `lifetimeMs` gives a falsy result.
  // A length that comes back is therefore not 0.
  return (typeof expiresIn === 'number' && lifetimeMs(expiresIn)) || 'bad'
}

const PINS_MOST = 3

/**
 * What the functions below share. `thread` is as it was read before the change, which is why
 * `told` reads it again.
 */
type Change = { cloud: Cloud; on: OnBoard; call: Call; thread: Thread; news: BoardNews }

/** Changes what was written: the end of a thread or of an entry, a pin, an entry hidden or erased, a thread deleted. */
function changeBoard(cloud: Cloud, on: OnBoard, call: Call, news: BoardNews): Answer {
  const place = placeOf(cloud, on.team, (call.on ?? {}) as Record<string, unknown>, text(call.branch) || null)
  if (!place) return refuse(404, 'not_found', 'no such project on this board')
  const thread = threadAt(cloud.state, on.team, place, now(cloud))
  const change = { cloud, on, call, thread, news }
  if (call.delete === true) {
    // `holdsOthers` counts posts that are not hidden, so a writer whose thread shows nobody else's
    // posts may delete it without being an admin.
    if (isAdmin(on) || !holdsOthers(cloud.state, on.team, thread, on.account.id))
      return endThread(change, { hidden: true })
    return refuse(403, 'not_yours', "this thread has posts of somebody else's: the team's admins delete it")
  }
  const id = text(call.remove) || text(call.hide) || text(call.entry)
  const entry = id === '' ? undefined : entryIn(cloud.state, on.team, thread, id)
  if (id !== '' && !entry) return refuse(404, 'no_entry', 'this thread has no such post')
  // Stands above the check of `mayChange`, so pinning is not bound to the post's writer: an editor
  // may pin what the owner wrote.
  if (typeof call.pin === 'boolean') {
    return entry ? pin(change, entry, call.pin) : refuse(400, 'bad_request', 'name the post to pin')
  }
  if (entry && !mayChange(on, entry)) {
    return refuse(403, 'not_yours', "this post is somebody else's: its writer and the team's admins change it")
  }
  if (entry && text(call.remove) !== '') return erase(change, entry)
  if (entry && text(call.hide) !== '') return hide(change, entry)
  const ends = lifeOf(call)
  const isClock = call.keep === true || call.expireNow === true || ends !== undefined
  if (!isClock || ends === 'bad') return refuse(400, 'bad_request', `a post or a thread lasts ${LIFETIMES}`)
  // `expireNow` without a length gives `now + 0`. An end equal to the present already counts as
  // past, so the post or thread is gone at once.
  const expires = call.keep === true ? null : now(cloud) + (ends ?? 0)
  return entry ? endEntry(change, entry, expires) : endThread(change, { hidden: false, expires })
}

function mayChange(on: OnBoard, entry: Written): boolean {
  return entry.account === on.account.id || isAdmin(on)
}

function isAdmin({ badge }: OnBoard): boolean {
  return badge === 'owner' || badge === 'admin'
}

function endThread({ cloud, on, thread, news }: Change, end: { hidden: boolean; expires?: number | null }): Answer {
  const { hidden: _, expires: before, ...meta } = thread.meta
  // Three cases: undefined, as for a delete, leaves the former end; null takes it off; a number
  // replaces it.
  const expires = end.expires === undefined ? before : (end.expires ?? undefined)
  // The former `hidden` was dropped above and returns only for a delete. Setting a new end thus
  // also brings back a deleted thread, with its posts, as long as nobody has written to it since.
  const changed = { ...meta, ...(end.hidden && { hidden: true }), ...(expires !== undefined && { expires }) }
  keepThread(cloud.state, on.team, { ...thread, meta: changed })
  news.meta(thread.tk, end)
  return told({ cloud, on, thread }, noteChange(cloud.state, on.team, thread.tk, true))
}

function endEntry({ cloud, on, thread, news }: Change, entry: Entry, expires: number | null): Answer {
  const wasGone = entry.hidden === true || (entry.expires ?? Number.POSITIVE_INFINITY) <= now(cloud)
  setEntryEnd(cloud.state, entry.id, expires)
  setEntryHidden(cloud.state, entry.id, false)
  // A new end also shows a hidden post again. Null takes the mark off kept copies, and is sent
  // only if the post was gone before.
  news.change(thread.tk, entry.id, { expires, ...(wasGone && { hidden: null }) })
  return told({ cloud, on, thread }, noteChange(cloud.state, on.team, thread.tk, false))
}

function pin({ cloud, on, thread, news }: Change, entry: Entry, on_: boolean): Answer {
  const others = thread.pinned.filter(id => id !== entry.id)
  // The entry was filtered out first, so pinning it twice moves it to the front instead of listing
  // it twice. With [3, 2, 1] pinned, pinning 4 wants [4, 3, 2, 1], keeps [4, 3, 2] and reports 1
  // as unpinned.
  const wanted = on_ ? [entry.id, ...others] : others
  const pinned = wanted.slice(0, PINS_MOST)
  keepThread(cloud.state, on.team, { ...thread, pinned })
  news.change(thread.tk, entry.id, { pinned: on_ })
  const unpinned = wanted[PINS_MOST]
  const seq = noteChange(cloud.state, on.team, thread.tk, false)
  return told({ cloud, on, thread }, seq, { pinned, ...(unpinned !== undefined && { unpinned }) })
}

function hide(change: Change, entry: Entry): Answer {
  // The row stays and can still be read by asking for hidden posts; `erase` deletes it for good.
  setEntryHidden(change.cloud.state, entry.id, true)
  return dropped(change, entry)
}

function erase(change: Change, entry: Entry): Answer {
  eraseEntry(change.cloud.state, entry.id)
  return dropped(change, entry)
}

/** An entry that is no longer shown loses its pin. */
function dropped({ cloud, on, thread, news }: Change, entry: Entry): Answer {
  keepThread(cloud.state, on.team, { ...thread, pinned: thread.pinned.filter(id => id !== entry.id) })
  news.change(thread.tk, entry.id, { hidden: true })
  // The number also closes a gap after an erasure. If the newest entry, 5, is erased, the newest
  // number falls to 4; this change takes 5, and the next entry gets 6 rather than a number already
  // told.
  return told({ cloud, on, thread }, noteChange(cloud.state, on.team, thread.tk, false))
}

function told({ cloud, on, thread }: Pick<Change, 'cloud' | 'on' | 'thread'>, seq: number, more = {}): Answer {
  return ok({ seq, thread: threadAt(cloud.state, on.team, thread, now(cloud)), ...more })
}

/** Null takes a value off the copy that is kept of a thread. */
type MetaNews = { title?: string; hidden?: boolean; expires?: number | null }
/**
 * `hidden` is true for a post that goes and null for one that comes back; there is no false.
 */
type EntryNews = { pinned?: boolean; hidden?: true | null; expires?: number | null }

/** What a request changed on a board, gathered to be rung once it is on disk. */
class BoardNews {
  private readonly threads = new Set<string>()
  private readonly stale = new Set<string>()
  private readonly entries: unknown[] = []
  private readonly metas: unknown[] = []
  /**
   * Holds pins and new ends as well as hidden posts: whatever `change` is told.
   */
  private readonly hides: unknown[] = []

  entry({ tk, label }: Thread, entry: Entry): void {
    this.threads.add(tk)
    this.entries.push({ tk, entry, ...(label !== undefined && { ref: { label } }) })
  }

  meta(tk: string, meta: MetaNews): void {
    this.threads.add(tk)
    this.metas.push({ tk, meta })
  }

  change(tk: string, id: string, change: EntryNews): void {
    this.threads.add(tk)
    this.hides.push({ tk, id, ...change })
  }

  /** What cannot be told piece by piece is read again. */
  reread(tk: string): void {
    this.stale.add(tk)
  }

  ring(cloud: Cloud, team: string): void {
    const frame = (fields: Record<string, unknown>) => {
      cloud.bells.ringBoard(team, { v: 1, kind: 'threads', ...fields })
    }
    if (this.threads.size > 0) {
      frame({
        threads: [...this.threads],
        ...(this.entries.length > 0 && { entries: this.entries }),
        ...(this.metas.length > 0 && { meta: this.metas }),
        ...(this.hides.length > 0 && { hides: this.hides }),
      })
    }
    // Comes after the pieces and carries none. A post that reopens a thread causes both frames for
    // the same `tk`: one with the entry, then this one, which has the thread read anew.
    if (this.stale.size > 0) frame({ threads: [...this.stale] })
  }
}
