import { setTimeout as sleep } from 'node:timers/promises'
import type { Refused } from '../../base/refused.ts'
import { within } from '../../base/time-limit.ts'
import { type ThreadAuthor, threadAuthor } from '../../install/agent-names.ts'
import { type BoardThread, lastOf, type ThreadEntry } from './board-records.ts'
import { heardTo, noteHeardTo, type ThreadRing } from './kept-threads.ts'
import { onBoardRings, type Ring } from './rings.ts'
import { onProjectBoard } from './team-board.ts'
import { threadRead } from './thread-read.ts'
import type { ThreadTarget } from './thread-target.ts'

const READ_MOST = 500
/** The board's readers may lag behind its bell: when to look again after a ring that brought nothing new. */
const LOOK_AGAIN_MS = [1200, 3000]

const LAST_LOOK_MS = 5000
const NOTED_MS = 250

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
  const heard = heardTo(asked.dir, thread.tk, author) ?? lastOf(entries)
  const news = (found: ThreadEntry[]) => found.filter(entry => entry.seq > heard && !isOwn(entry, author))
  // The next wait goes on from here.
  const goOnAfter = (found: ThreadEntry[]) => {
    noteHeardTo(asked.dir, thread.tk, Math.max(heard, lastOf(found)), author)
  }
  goOnAfter(entries)
  const since = news(entries)
  if (since.length > 0) return { ok: true, entries: since, thread }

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
      if ('entries' in answer && answer.entries.length > 0) goOnAfter(answer.entries)
      resolve('entries' in answer ? { ok: true, ...answer } : answer)
    }
    const look = async () => {
      const now = isOver ? undefined : await read().catch(() => undefined)
      if (now?.ok && !now.offline) readAt = Date.now()
      const found = now?.ok ? news(now.entries) : []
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
      const { threads } = ring as ThreadRing
      if (Array.isArray(threads) && thread.tk && !threads.includes(thread.tk)) return
      // The bell tells everybody the same, not whose a post is; another terminal here may still be noting that it is its own.
      await sleep(NOTED_MS)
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

/** Whether the caller wrote an entry, at whichever terminal or computer. */
function isOwn({ author: { kind, session, name }, sentAs, mine }: ThreadEntry, caller: ThreadAuthor): boolean {
  if (caller.by === 'person') return kind !== 'agent' && (mine ?? sentAs !== undefined)
  const { agent } = caller
  return kind === 'agent' && (session && agent.session ? session === agent.session : name === agent.name)
}
