/*
 * Applies one change to what already stands on a team's board and answers with its number and the
 * thread as it is afterwards. changeBoard finds the place, thread and entry, checks whose they
 * are, and hands over to a helper. The helper stores the change, records it in the caller's
 * BoardNews, takes a number from noteChange, and leaves the answer to told. Ringing the news and
 * opening the transaction are the caller's part.
 */
import { LIFETIMES } from '../../../src/base/duration.ts'
import type { BoardNews } from '../board-news.ts'
import { placeOf } from '../board-places.ts'
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, ok, refuse, text } from '../http/answer.ts'
import type { Call } from '../http/batch.ts'
import {
  type Entry,
  entryIn,
  eraseEntry,
  holdsOthers,
  keepThread,
  noteChange,
  setEntryEnd,
  setEntryHidden,
  type Thread,
  threadAt,
  type Written,
} from '../state/board.ts'
import { lifeOf } from './board-life.ts'
import type { OnBoard } from './board-rights.ts'

const PINS_MOST = 3

type Change = { cloud: Cloud; on: OnBoard; call: Call; thread: Thread; news: BoardNews }

/** Changes what was written: the end of a thread or of an entry, a pin, an entry hidden or erased, a thread deleted. */
export function changeBoard(cloud: Cloud, on: OnBoard, call: Call, news: BoardNews): Answer {
  const place = placeOf(cloud, on.team, (call.on ?? {}) as Record<string, unknown>, text(call.branch) || null)
  if (!place) return refuse(404, 'not_found', 'no such project on this board')
  const thread = threadAt(cloud.state, on.team, place, now(cloud))
  const change = { cloud, on, call, thread, news }
  if (call.delete === true) {
    // A plain member may delete a thread as long as nobody else has posted in it.
    if (isAdmin(on) || !holdsOthers(cloud.state, on.team, thread, on.account.id))
      return endThread(change, { hidden: true })
    return refuse(403, 'not_yours', "this thread has posts of somebody else's: the team's admins delete it")
  }
  const id = text(call.remove) || text(call.hide) || text(call.entry)
  const entry = id === '' ? undefined : entryIn(cloud.state, on.team, thread, id)
  if (id !== '' && !entry) return refuse(404, 'no_entry', 'this thread has no such post')
  // Pinning is settled before mayChange is asked, so a member may pin a post that somebody else
  // wrote.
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
  // keep wins over a length and stands as null, for no end. expireNow without a length leaves ends
  // undefined, so the end is now + 0; a length of 60000 gives now + 60000.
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
  // Three cases: undefined keeps the end the thread had, null takes it away, a number replaces it.
  // The old hidden mark is dropped from meta either way, so giving a deleted thread a new end
  // clears its deletion.
  const expires = end.expires === undefined ? before : (end.expires ?? undefined)
  const changed = { ...meta, ...(end.hidden && { hidden: true }), ...(expires !== undefined && { expires }) }
  keepThread(cloud.state, on.team, { ...thread, meta: changed })
  news.meta(thread.tk, end)
  return told({ cloud, on, thread }, noteChange(cloud.state, on.team, thread.tk, true))
}

function endEntry({ cloud, on, thread, news }: Change, entry: Entry, expires: number | null): Answer {
  // An entry without an end counts as endless, and one whose end equals now as gone. The news
  // carries hidden: null just for an entry that had gone, since setting an end shows it again.
  const wasGone = entry.hidden === true || (entry.expires ?? Number.POSITIVE_INFINITY) <= now(cloud)
  setEntryEnd(cloud.state, entry.id, expires)
  setEntryHidden(cloud.state, entry.id, false)
  news.change(thread.tk, entry.id, { expires, ...(wasGone && { hidden: null }) })
  return told({ cloud, on, thread }, noteChange(cloud.state, on.team, thread.tk, false))
}

function pin({ cloud, on, thread, news }: Change, entry: Entry, on_: boolean): Answer {
  const others = thread.pinned.filter(id => id !== entry.id)
  // The newest pin goes first and pushes out the last: with a, b, c pinned, pinning d makes wanted
  // d, a, b, c, keeps d, a, b and reports c as unpinned. Pinning b again merely moves it to the
  // front, as others leaves it out.
  const wanted = on_ ? [entry.id, ...others] : others
  const pinned = wanted.slice(0, PINS_MOST)
  keepThread(cloud.state, on.team, { ...thread, pinned })
  news.change(thread.tk, entry.id, { pinned: on_ })
  const unpinned = wanted[PINS_MOST]
  const seq = noteChange(cloud.state, on.team, thread.tk, false)
  return told({ cloud, on, thread }, seq, { pinned, ...(unpinned !== undefined && { unpinned }) })
}

function hide(change: Change, entry: Entry): Answer {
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
  return told({ cloud, on, thread }, noteChange(cloud.state, on.team, thread.tk, false))
}

function told({ cloud, on, thread }: Pick<Change, 'cloud' | 'on' | 'thread'>, seq: number, more = {}): Answer {
  // thread was read before the change, so here it serves as the place to look up and is read anew.
  return ok({ seq, thread: threadAt(cloud.state, on.team, thread, now(cloud)), ...more })
}
