import { asFields, words } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { BOARD_CLOSED, boardFetch, isUnavailable, threadError } from '../cloud/team-requests.ts'
import { branchIdOf } from '../history/position.ts'
import {
  type BoardThread,
  entriesIn,
  plainThread,
  type ThreadEntry,
  threadEntryGone,
  threadsIn,
} from './board-records.ts'
import { keepThread, keptThread } from './kept-threads.ts'
import { quotedEntry } from './news-lines.ts'
import { type AskedOn, type OnBoard, onProjectBoard, onTeamBoard, type TeamOptions } from './on-board.ts'
import { markedHere } from './save-not-here.ts'
import { type ThreadTarget, targetName, targetQuery } from './thread-target.ts'
import { sentAsMarked } from './written-here.ts'

export type ReadOptions = {
  /** The cursor of an older page, from the answer before it. */
  before?: string
  limit?: number
  /** Hidden and ended entries, too. */
  hidden?: boolean
}

type ThreadPage = {
  ok: true
  thread: BoardThread
  /** Oldest first. */
  entries: ThreadEntry[]
  more: boolean
  before?: string
  /** Set when the board is out of reach: when what stands here was read. */
  offline?: { fetchedAt: number }
}

/** A page of a thread; the newest one is also had while the board is out of reach. */
export async function threadRead(
  folder: string,
  target: ThreadTarget,
  options: ReadOptions = {},
): Promise<ThreadPage | Refused> {
  return boardReadCore(await onProjectBoard(folder, target), options)
}

export async function teamThreadRead(
  team: string,
  target: ThreadTarget,
  options: ReadOptions & TeamOptions = {},
): Promise<ThreadPage | Refused> {
  return boardReadCore(await onTeamBoard(team, target, options), options)
}

/** The entries on a path, on each folder above it and on the project, as lines that quote them. */
export async function threadsUphill(folder: string, path: string): Promise<string[]> {
  const segments = path.split('/')
  const paths = segments.map((_, index) => segments.slice(0, segments.length - index).join('/'))
  const targets = [...paths.map(path => ({ path })), { project: true }]
  const reads = await Promise.all(
    targets.map(target => threadRead(folder, target, { limit: 50 }).catch(() => undefined)),
  )
  return reads.flatMap(read => (read?.ok ? read.entries.map(entry => quotedEntry({ thread: read.thread, entry })) : []))
}

async function boardReadCore(asked: AskedOn, options: ReadOptions): Promise<ThreadPage | Refused> {
  if (!asked.ok) return asked
  const { team, dir, on } = asked
  const { before, limit, hidden } = options
  const query = targetQuery(on)
  const branch = await branchOf(asked)
  if (branch) query.set('branch', branch)
  if (before !== undefined) query.set('before', before)
  if (limit !== undefined) query.set('limit', String(limit))
  if (hidden) query.set('hidden', '1')
  try {
    const answer = await boardFetch(team, { query })
    if (isUnavailable(answer)) return await readKept(asked, options, threadError(answer))
    const said = asFields(answer.json)
    const [found] = threadsIn([said.thread])
    if (answer.status !== 200 || !found) return refused(threadError(answer))
    const thread = plainThread(found)
    const entries = plainDeep(entriesIn(said.entries))
    const more = said.more === true
    if (before === undefined && !hidden) keepThread(dir, targetName(on), thread, entries, more)
    const next = words(said.before)
    const marked = await marksOn(asked, thread, entries)
    return { ok: true, thread, entries: marked, more, ...(next && { before: next }) }
  } catch (error) {
    return readKept(asked, options, (error as Error).message)
  }
}

/** A file's or folder's thread belongs to a branch: the caller's own. */
async function branchOf({ on, project }: OnBoard): Promise<string | null> {
  return on.path && project && on.project === project.id ? branchIdOf(project.root) : null
}

async function readKept(asked: OnBoard, options: ReadOptions, why: string): Promise<ThreadPage | Refused> {
  const kept = keptThread(asked.dir, targetName(asked.on))
  if (why === BOARD_CLOSED || options.before !== undefined || !kept) return refused(why)
  const { thread, fetchedAt } = kept
  const entries = kept.entries.filter(entry => options.hidden || !threadEntryGone(entry))
  const shown = await marksOn(asked, thread, plainDeep(entries))
  return { ok: true, thread: plainThread(thread), entries: shown, more: false, offline: { fetchedAt } }
}

async function marksOn({ dir, project }: OnBoard, thread: BoardThread, entries: ThreadEntry[]): Promise<ThreadEntry[]> {
  return sentAsMarked(dir, await markedHere(project, thread, entries))
}
