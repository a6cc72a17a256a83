/*
 * Lists the threads of a team's board in two ways: from the board itself, page by page, or from
 * what this computer keeps in the board's folder. The project functions first resolve a folder to
 * its team, the team functions start from a team id, and both then share the same core. A refusal
 * at any step is returned as it is.
 */
import { plainDeep } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { boardFetch, fieldsAnswered } from '../cloud/team-requests.ts'
import type { HostedProject } from '../projects/hosted-project.ts'
import { type BoardThread, plainThread, type ThreadEntry, threadEntryGone, threadsIn } from './board-records.ts'
import { keptThreads } from './kept-threads.ts'
import { type OnBoard, onProjectBoard, onTeamBoard, type TeamOptions } from './on-board.ts'
import { type UnsentPost, unsentPosts } from './outbox.ts'
import { markedHere } from './save-not-here.ts'
import { teamBoard } from './team-board.ts'

const BOARD_LIST_PAGES = 256

type ThreadList = { ok: true; threads: BoardThread[] } | Refused
type KeptThreads = { ok: true; threads: { thread: BoardThread; entries: ThreadEntry[]; fetchedAt: number }[] }

/** Every thread of the board of a project's team. */
export async function projectThreads(folder: string): Promise<ThreadList> {
  // The empty target names no path and no project, since only the team of the resolved board is
  // needed here.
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
  const asked = await onTeamBoard(team, {}, options)
  return asked.ok ? boardKeptCore(asked) : asked
}

/** Every thread of a team's board, read page by page. */
export async function boardListAll(team: string): Promise<ThreadList> {
  const threads = new Map<string, BoardThread>()
  const query = new URLSearchParams({ list: '1' })
  // The cap ends the loop even if the board keeps handing out cursors; running past it is refused
  // rather than answered with a partial list.
  for (let page = 0; page < BOARD_LIST_PAGES; page++) {
    const read = await fieldsAnswered(boardFetch(team, { query }))
    if (!read.ok) return read
    const { threads: listed, restarted, next } = read.said
    // A restarted listing makes the earlier pages stale, so they are dropped before this page is
    // added.
    if (restarted === true) threads.clear()
    for (const thread of threadsIn(listed)) {
      threads.set(thread.tk || `${thread.level}:${thread.key}`, plainThread(thread))
    }
    // Only a string cursor leads to another page; any other value marks this one as the last.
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
  // Ended entries are dropped before marking, so no work is spent on entries that are not shown.
  const live = plainDeep(entries.filter(entry => !threadEntryGone(entry)))
  return markedHere(project, thread, live)
}
