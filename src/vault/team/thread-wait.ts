import { setTimeout as sleep } from 'node:timers/promises'
import { recordsWith } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import type { Refused } from '../../base/refused.ts'
import { within } from '../../base/time-limit.ts'
import { type ThreadAuthor, threadAuthor } from '../../install/agent-names.ts'
import { type BoardThread, entriesIn, type ThreadEntry, threadOrder } from './board-records.ts'
import { lastWritten, noteThreadWritten, sentAsMarked, type ThreadRing } from './kept-threads.ts'
import { onBoardRings, type Ring } from './rings.ts'
import { onProjectBoard } from './team-board.ts'
import { threadRead } from './thread-read.ts'
import type { ThreadTarget } from './thread-target.ts'

const READ_MOST = 500
/** The board's readers may lag behind its bell: when to look again after a ring that brought nothing new. */
const LOOK_AGAIN_MS = [1200, 3000]

const LAST_LOOK_MS = 5000
const NOTED_MS = 250
/** The mark of a wait in a thread where nobody had written yet. */
const BEFORE_ALL = '-'

type ThreadWaited = {
  ok: true
  entries: ThreadEntry[]
  thread: BoardThread
  timedOut?: true
  /** Set when the board is out of reach at the end: somebody may have written. */
  offline?: { fetchedAt: number }
}

/** Waits until somebody else writes in a thread after what the caller last wrote there, or was handed by a wait. */
export async function threadWait(
  folder: string,
  target: ThreadTarget,
  { forMs }: { forMs: number },
): Promise<ThreadWaited | Refused> {
  const asked = await onProjectBoard(folder, target)
  if (!asked.ok) return asked
  const read = () => threadRead(folder, target, { limit: READ_MOST })
  const first = await read()
  if (!first.ok) return first
  const { thread, entries } = first
  const author = threadAuthor()
  // The next wait goes on from here.
  const markAt = (last: ThreadEntry | undefined) =>
    noteThreadWritten(asked.dir, thread.tk, last?.id ?? BEFORE_ALL, author)
  const mark = lastWritten(asked.dir, thread.tk, author)
  const markedAt = mark === BEFORE_ALL ? -1 : entries.findIndex(({ id }) => id === mark)
  const isMarked = mark === BEFORE_ALL || markedAt >= 0
  const since = isMarked ? entries.slice(markedAt + 1).filter(entry => !isOwn(entry, author)) : []
  markAt(entries.at(-1))
  if (since.length > 0) return { ok: true, entries: since, thread }

  const seen = new Set(entries.map(({ id }) => id))
  const unseen = (found: ThreadEntry[]) => found.filter(entry => !seen.has(entry.id) && !isOwn(entry, author))
  return new Promise(resolve => {
    const timers: NodeJS.Timeout[] = []
    let stopListening: (() => void) | undefined
    let isOver = false
    let readAt = Date.now()
    const end = (answer: Omit<ThreadWaited, 'ok'> | Refused) => {
      if (isOver) return
      isOver = true
      for (const timer of timers) clearTimeout(timer)
      stopListening?.()
      if ('entries' in answer && answer.entries.length > 0) markAt(answer.entries.at(-1))
      resolve('entries' in answer ? { ok: true, ...answer } : answer)
    }
    const look = async () => {
      const now = isOver ? undefined : await read().catch(() => undefined)
      if (now?.ok && !now.offline) readAt = Date.now()
      const found = now?.ok ? unseen(now.entries) : []
      if (now?.ok && found.length > 0) end({ entries: found, thread: now.thread })
      return now
    }
    const giveUp = async () => {
      const last = await within(look(), LAST_LOOK_MS)
      if (last?.ok === false) return end(last)
      const offline = last ? last.offline : { fetchedAt: readAt }
      end({ entries: [], thread, timedOut: true, ...(offline && { offline }) })
    }
    const hear = async (ring: Ring) => {
      if (ring.kind !== 'threads' && ring.kind !== 'open') return
      const { threads, entries } = ring as ThreadRing
      if (Array.isArray(threads) && thread.tk && !threads.includes(thread.tk)) return
      const rung = recordsWith<{ tk: string; entry: unknown }>(entries, 'tk').filter(({ tk }) => tk === thread.tk)
      // The bell may ring before another terminal here has noted what it wrote.
      if (rung.length > 0) await sleep(NOTED_MS)
      const told = unseen(sentAsMarked(asked.dir, entriesIn(rung.map(({ entry }) => entry))))
      if (told.length > 0) return end({ entries: plainDeep(told).sort(threadOrder), thread })
      await look()
      if (!isOver) timers.push(...LOOK_AGAIN_MS.map(ms => setTimeout(look, ms)))
    }
    timers.push(setTimeout(giveUp, forMs))
    void onBoardRings(asked.team, ring => void hear(ring)).then(stop => {
      stopListening = stop
      if (isOver) stop()
      else void look()
    })
  })
}

/** Whether the caller wrote an entry, at whichever terminal of this computer. */
function isOwn({ author: { kind, session, name }, sentAs }: ThreadEntry, caller: ThreadAuthor): boolean {
  if (caller.by === 'person') return kind !== 'agent' && sentAs !== undefined
  const { agent } = caller
  return kind === 'agent' && (session && agent.session ? session === agent.session : name === agent.name)
}
