/*
 * Reads threads of a team's board and falls back to the copy kept on this computer when the board
 * is out of reach. Both ways of pointing at a thread, by project folder or by team, resolve to the
 * same `AskedOn` value and meet in `boardReadCore`. A successful read of the newest page refreshes
 * the kept copy, which `readKept` later answers from. Before entries are returned they are marked
 * when they were written at a save that the caller's copy lacks. The listing functions work on the
 * whole board instead of one thread.
 */
import { asFields, words } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { BOARD_CLOSED, boardFetch, fieldsAnswered, isUnavailable, threadError } from '../cloud/team-requests.ts'
import { branchIdOf, saveCount } from '../history/position.ts'
import { savesHeld } from '../history/saves-here.ts'
import type { HostedProject } from '../projects/hosted-project.ts'
import {
  type BoardThread,
  entriesIn,
  plainThread,
  type ThreadEntry,
  threadEntryGone,
  threadOfProject,
  threadsIn,
} from './board-records.ts'
import { keepThread, keptThread, keptThreads, sentAsMarked } from './kept-threads.ts'
import { quotedEntry } from './news-lines.ts'
import { type UnsentPost, unsentPosts } from './outbox.ts'
import { type AskedOn, type OnBoard, onProjectBoard, onTeamBoard, type TeamOptions, teamBoard } from './team-board.ts'
import { type ThreadTarget, targetName, targetQuery } from './thread-target.ts'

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
  /**
   * The cursor to pass as `ReadOptions.before` for the next older page; absent when the board gave
   * none.
   */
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
  // Cuts one more segment off the end each time, nearest first: `src/lib/a.c` gives `src/lib/a.c`,
  // `src/lib` and `src`.
  const paths = segments.map((_, index) => segments.slice(0, segments.length - index).join('/'))
  const targets = [...paths.map(path => ({ path })), { project: true }]
  // The reads run side by side, yet `Promise.all` keeps the order of the targets, so the lines run
  // from the path itself up to the project. A read that throws or is refused adds no lines and
  // does not stop the others.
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
    // An unavailable board is answered from the kept copy, whereas the refusals below are final:
    // the board did answer, and old entries would hide what it said.
    if (isUnavailable(answer)) return await readKept(asked, options, threadError(answer))
    const said = asFields(answer.json)
    const [found] = threadsIn([said.thread])
    // A 200 without a readable thread is refused too, because the rest of the answer has nothing
    // to belong to.
    if (answer.status !== 200 || !found) return refused(threadError(answer))
    const thread = plainThread(found)
    const entries = plainDeep(entriesIn(said.entries))
    const more = said.more === true
    // Only the newest page without hidden entries is kept. An older page would otherwise take its
    // place under the same name and be shown offline as the latest state. Keeping comes before
    // marking, since the marks depend on the saves that the copy holds at the time of reading.
    if (before === undefined && !hidden) keepThread(dir, targetName(on), thread, entries, more)
    const next = words(said.before)
    const marked = await marksOn(asked, thread, entries)
    return { ok: true, thread, entries: marked, more, ...(next && { before: next }) }
  } catch (error) {
    // What the network throws lands here and gets the same fallback as an unavailable board.
    return readKept(asked, options, (error as Error).message)
  }
}

/** A file's or folder's thread belongs to a branch: the caller's own. */
async function branchOf({ on, project }: OnBoard): Promise<string | null> {
  // The project must be the thread's own: with a path in another project, the branch of the
  // caller's copy would say nothing about it.
  return on.path && project && on.project === project.id ? branchIdOf(project.root) : null
}

async function readKept(asked: OnBoard, options: ReadOptions, why: string): Promise<ThreadPage | Refused> {
  const kept = keptThread(asked.dir, targetName(asked.on))
  // A closed board is not answered from the kept copy. Neither is a request with a cursor, because
  // only the newest page is kept.
  if (why === BOARD_CLOSED || options.before !== undefined || !kept) return refused(why)
  const { thread, fetchedAt } = kept
  const entries = kept.entries.filter(entry => options.hidden || !threadEntryGone(entry))
  const shown = await marksOn(asked, thread, plainDeep(entries))
  // `more` is false whatever was kept, as no older page can be fetched while offline.
  return { ok: true, thread: plainThread(thread), entries: shown, more: false, offline: { fetchedAt } }
}

async function marksOn({ dir, project }: OnBoard, thread: BoardThread, entries: ThreadEntry[]): Promise<ThreadEntry[]> {
  return sentAsMarked(dir, await markedHere(project, thread, entries))
}

const BOARD_LIST_PAGES = 256

type ThreadList = { ok: true; threads: BoardThread[] } | Refused
type KeptThreads = { ok: true; threads: { thread: BoardThread; entries: ThreadEntry[]; fetchedAt: number }[] }

/** Every thread of the board of a project's team. */
export async function projectThreads(folder: string): Promise<ThreadList> {
  const board = await onProjectBoard(folder, {})
  return board.ok ? boardListAll(board.team) : board
}

export async function teamThreads(team: string): Promise<ThreadList> {
  const board = teamBoard(team)
  return board.ok ? boardListAll(team) : board
}

/** The threads that this computer keeps, without asking anybody, and what was written here and did not go out. */
export async function projectThreadsKept(folder: string): Promise<(KeptThreads & { unsent: UnsentPost[] }) | Refused> {
  const asked = await onProjectBoard(folder, {})
  return asked.ok ? { ...(await boardKeptCore(asked)), unsent: unsentPosts(asked.dir, asked.project?.id) } : asked
}

export async function teamThreadsKept(team: string, options: TeamOptions = {}): Promise<KeptThreads | Refused> {
  // Without `from` the project is null, and the entries then come back without marks about missing
  // saves.
  const asked = await onTeamBoard(team, {}, options)
  return asked.ok ? boardKeptCore(asked) : asked
}

/** Every thread of a team's board, read page by page. */
export async function boardListAll(team: string): Promise<ThreadList> {
  // Keyed by thread, so one that turns up on two pages is listed once, with its later state at its
  // first position.
  const threads = new Map<string, BoardThread>()
  const query = new URLSearchParams({ list: '1' })
  for (let page = 0; page < BOARD_LIST_PAGES; page++) {
    const read = await fieldsAnswered(boardFetch(team, { query }))
    if (!read.ok) return read
    const { threads: listed, restarted, next } = read.said
    if (restarted === true) threads.clear()
    for (const thread of threadsIn(listed)) {
      // A thread without a `tk` is keyed by level and key together, so equal keys on different
      // levels stay apart.
      threads.set(thread.tk || `${thread.level}:${thread.key}`, plainThread(thread))
    }
    if (typeof next !== 'string') return { ok: true, threads: [...threads.values()] }
    query.set('after', next)
  }
  return refused(`the board's list ran past ${BOARD_LIST_PAGES} pages`)
}

async function boardKeptCore(asked: OnBoard): Promise<KeptThreads> {
  const kept = [...keptThreads(asked.dir).values()]
  const threads = await Promise.all(
    kept.map(async ({ thread, entries, fetchedAt }) => {
      const shown = await shownEntries(asked.project, thread, entries)
      return { thread: plainThread(thread), entries: shown, fetchedAt }
    }),
  )
  return { ok: true, threads }
}

function shownEntries(project: HostedProject | null, thread: BoardThread, entries: ThreadEntry[]) {
  const live = plainDeep(entries.filter(entry => !threadEntryGone(entry)))
  return markedHere(project, thread, live)
}

/** The entries, with those marked that were written at a save which the copy lacks. */
export async function markNotHere(root: string, entries: ThreadEntry[]): Promise<ThreadEntry[]> {
  // Signatures are lowercased here and again at the lookup below, so a difference in case does not
  // make a held save look missing.
  const signatures = entries.flatMap(({ save }) => (save?.signature ? [save.signature.toLowerCase()] : []))
  // Nothing was written at a signed save, so the copy need not be asked.
  if (signatures.length === 0) return entries
  const held = await savesHeld(root, signatures).catch(() => new Set<string>())
  // A copy without any save lacks every one; that is no news.
  if (held.size === 0 && !(await saveCount(root).catch(() => null))) return entries
  return entries.map(entry => {
    const { save, branch } = entry
    if (!save?.signature || held.has(save.signature.toLowerCase())) return entry
    // Falls back to the first 12 characters of the signature when the save has no number.
    const at = save.number || save.signature.slice(0, 12)
    return {
      ...entry,
      notHere: `written at save ${at} on ${branch?.name ?? 'another branch'}, which this copy does not have: sync it to read what it is about`,
    }
  })
}

/** The same for the caller's project, when the thread is its own. */
async function markedHere(
  project: HostedProject | null,
  thread: BoardThread,
  entries: ThreadEntry[],
): Promise<ThreadEntry[]> {
  // Entries about another project, or read without a project, pass unmarked: this copy's saves
  // cannot tell whether theirs are missing.
  return project && threadOfProject(thread, project.id) ? markNotHere(project.root, entries) : entries
}
