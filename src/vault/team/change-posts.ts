/*
 * Changes what already stands on a team's board: how long a thread or post is shown, its pins, its
 * hiding and its erasure. Each change has an entry point for a project folder and one for a team;
 * both find the board and hand the result to a shared core. The core shapes the fields of the
 * change, and sendChange posts them and reads the answer. Refusals travel as values along the same
 * path, so a board that could not be found comes out of the core unchanged.
 */
import { lifetimeMs, notALifetime } from '../../base/durations.ts'
import { asFields, asList, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { boardFetch, threadCode, threadError } from '../cloud/team-requests.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { type BoardThread, plainThread } from './board-records.ts'
import { takeBackRefused } from './outbox.ts'
import { type AskedOn, boardCall, onProjectBoard, onTeamBoard, positionOf, type TeamOptions } from './team-board.ts'
import type { ThreadTarget } from './thread-target.ts'
import { provisionalThread } from './thread-write.ts'

/** How long a thread or an entry is to be shown: for good, no longer, or for a time from now. */
export type Clock = { keep: true } | { expire: true } | { expires: number | string }
type ChangeOptions = { person?: boolean }
type Changed = { ok: true; seq: number; thread: BoardThread }
type Pinned = Changed & { pinned: string[]; unpinned?: string }
type Removed = Changed & { removed: true; note: string }

const NO_POST = "name the post: its id (`quarn thread <path>` prints each entry's)"
const NO_POST_TO_PIN = "name the post to pin: its id (`quarn thread <path>` prints each entry's)"
const NO_POST_TO_REMOVE = "name the post to remove: its id (`quarn thread <path>` prints each entry's)"
const REMOVED_NOTE =
  "erased from every copy the board keeps; copies already delivered (a webhook's, an agent's session) are not recalled"

export async function threadClock(
  folder: string,
  target: ThreadTarget,
  clock: Clock,
  options: ChangeOptions & { entry?: string } = {},
): Promise<Changed | Refused> {
  // Without an entry the clock is for the whole thread, so a blank one has to be refused here and
  // not dropped.
  return boardClockCore(await onProjectBoard(folder, target, unlessNamed(options.entry, NO_POST)), clock, options)
}

export async function teamThreadClock(
  team: string,
  target: ThreadTarget,
  clock: Clock,
  options: ChangeOptions & TeamOptions & { entry?: string } = {},
): Promise<Changed | Refused> {
  return boardClockCore(await onTeamBoard(team, target, options, unlessNamed(options.entry, NO_POST)), clock, options)
}

export async function threadPin(
  folder: string,
  target: ThreadTarget,
  entry: string,
  pin: boolean,
  options: ChangeOptions = {},
): Promise<Pinned | Refused> {
  return boardPinCore(await onProjectBoard(folder, target, unlessNamed(entry, NO_POST_TO_PIN)), entry, pin, options)
}

export async function teamThreadPin(
  team: string,
  target: ThreadTarget,
  entry: string,
  pin: boolean,
  options: ChangeOptions & TeamOptions = {},
): Promise<Pinned | Refused> {
  const asked = await onTeamBoard(team, target, options, unlessNamed(entry, NO_POST_TO_PIN))
  return boardPinCore(asked, entry, pin, options)
}

/** Hides an entry; without one, deletes the thread. */
export async function threadDelete(
  folder: string,
  target: ThreadTarget,
  entry?: string | null,
  options: ChangeOptions = {},
): Promise<Changed | Refused> {
  // No blank check is handed over here: the core tells a missing entry from an empty one.
  return boardDeleteCore(await onProjectBoard(folder, target), entry, options)
}

export async function teamThreadDelete(
  team: string,
  target: ThreadTarget,
  entry?: string | null,
  options: ChangeOptions & TeamOptions = {},
): Promise<Changed | Refused> {
  return boardDeleteCore(await onTeamBoard(team, target, options), entry, options)
}

/** Erases an entry for good; one that the board refused, with the id that it had while it waited, only lies here. */
export async function threadRemove(
  folder: string,
  target: ThreadTarget,
  entry: string,
  options: ChangeOptions = {},
): Promise<Removed | Refused> {
  // Where tagsRoot accepts the folder, a blank name is refused before the board is looked up;
  // elsewhere the outcome of onProjectBoard comes first.
  const unnamed = unlessNamed(entry, NO_POST_TO_REMOVE)
  if (unnamed && tagsRoot(folder).ok) return refused(unnamed)
  return boardRemoveCore(await onProjectBoard(folder, target), entry, options)
}

export async function teamThreadRemove(
  team: string,
  target: ThreadTarget,
  entry: string,
  options: ChangeOptions & TeamOptions = {},
): Promise<Removed | Refused> {
  const asked = await onTeamBoard(team, target, options, unlessNamed(entry, NO_POST_TO_REMOVE))
  return boardRemoveCore(asked, entry, options)
}

/** An empty name, as from a script's empty variable, does not mean the whole thread. */
function unlessNamed(entry: string | undefined, otherwise: string): string | undefined {
  // Only a name that was given and is blank counts: "  " yields the message, undefined yields none
  // and so still stands for the whole thread.
  return entry?.trim() === '' ? otherwise : undefined
}

async function boardClockCore(
  asked: AskedOn,
  clock: Clock,
  { entry, ...options }: ChangeOptions & { entry?: string },
): Promise<Changed | Refused> {
  if (!asked.ok) return asked
  const sent = clockFields(clock)
  // The cast holds because clockFields gives null only for a clock with `expires`.
  if (!sent) return notALifetime((clock as { expires: string }).expires, entry ? 'an entry' : 'a thread')
  // The entry was split from the options above, so it reaches the board only as a trimmed field of
  // the change, and not at all when the thread is meant.
  const done = await sendChange(asked, { ...sent, ...(entry && { entry: entry.trim() }) }, options)
  return done.ok ? done.changed : done
}

/**
 * Turns a clock into the fields the board is sent. A lifetime goes out as a duration, not as a
 * point in time; null means that lifetimeMs could not read it.
 */
function clockFields(clock: Clock): Record<string, unknown> | null {
  if ('keep' in clock) return { keep: true }
  if ('expire' in clock) return { expireNow: true }
  const expiresIn = lifetimeMs(clock.expires)
  // Compared with null, as a plain truth test would also turn down a duration of 0.
  return expiresIn === null ? null : { expiresIn }
}

async function boardPinCore(
  asked: AskedOn,
  entry: string,
  pin: boolean,
  options: ChangeOptions,
): Promise<Pinned | Refused> {
  // A refused board needs no check here, since sendChange returns it as it came.
  const done = await sendChange(asked, { entry: entry.trim(), pin }, options)
  if (!done.ok) return done
  const { pinned, unpinned } = done.said
  // The answer is unchecked JSON: ids are made strings, and `unpinned` is passed on only if it is
  // one.
  const ids = asList(pinned).map(String)
  return { ...done.changed, pinned: ids, ...(typeof unpinned === 'string' && { unpinned }) }
}

async function boardDeleteCore(
  asked: AskedOn,
  entry: string | null | undefined,
  options: ChangeOptions,
): Promise<Changed | Refused> {
  // Only null or undefined deletes the thread. An empty string is sent as a post to hide, so a
  // blank name cannot take the whole thread with it.
  const done = await sendChange(asked, entry == null ? { delete: true } : { hide: entry.trim() }, options)
  return done.ok ? done.changed : done
}

async function boardRemoveCore(asked: AskedOn, entry: string, options: ChangeOptions): Promise<Removed | Refused> {
  // The outbox of this computer is tried first: a post taken back there needs no request. The
  // directory is known only once the board was found, hence the test of `ok`.
  if (asked.ok && takeBackRefused(asked.dir, entry.trim())) {
    // No answer exists to take these from, so the sequence number is 0 and the thread is built
    // from the target.
    return { ok: true, seq: 0, thread: provisionalThread(asked.on), removed: true, note: 'it had not gone out' }
  }
  const done = await sendChange(asked, { remove: entry.trim() }, options)
  // The board's own note wins over the standing text.
  return done.ok ? { ...done.changed, removed: true, note: words(done.said.note) ?? REMOVED_NOTE } : done
}

/** Sends one change, which never waits for the board: by the time it landed, it might be another thread's. */
async function sendChange(
  asked: AskedOn,
  change: Record<string, unknown>,
  options: ChangeOptions,
): Promise<{ ok: true; changed: Changed; said: Record<string, unknown> } | Refused> {
  if (!asked.ok) return asked
  // A failure to read the position or reach the board becomes a refusal too, so callers need not
  // catch it.
  try {
    // The change is spread last, so its fields win over any of the same name in the call.
    const body = { ...boardCall(asked.on, await positionOf(asked.project), options), ...change }
    const answer = await boardFetch(asked.team, { method: 'POST', body })
    const said = asFields(answer.json)
    // Both are needed: an answer with status 200 whose `ok` is not true is still a refusal.
    if (answer.status !== 200 || said.ok !== true) return { ...refused(threadError(answer)), ...threadCode(answer) }
    const thread = plainThread(said.thread as BoardThread)
    // The raw answer goes along because pins and notes are read from it by the cores that need
    // them.
    return { ok: true, changed: { ok: true, seq: Number(said.seq), thread }, said }
  } catch (error) {
    return refused((error as Error).message)
  }
}
