import { recordsWith } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import type { Refused } from '../../base/refused.ts'
import { threadAuthor } from '../../install/agent-names.ts'
import { type BoardThread, entriesIn, type ThreadEntry, threadOrder } from './board-records.ts'
import type { ThreadRing } from './board-ring.ts'
import { onProjectBoard } from './on-board.ts'
import { onBoardRings, type Ring } from './rings.ts'
import { threadRead } from './thread-read.ts'
import type { ThreadTarget } from './thread-target.ts'
import { takeLastWritten } from './written-here.ts'

const READ_MOST = 500
/** The board's readers may lag behind its bell: when to look again after a ring that brought nothing new. */
const LOOK_AGAIN_MS = [1200, 3000]

export type ThreadWaited = { ok: true; entries: ThreadEntry[]; thread: BoardThread; timedOut?: true }

/** Waits until somebody else writes in a thread after the caller's own last entry. */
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
  const lastOwn = takeLastWritten(asked.dir, thread.tk, threadAuthor())
  const ownAt = entries.findIndex(({ id }) => id === lastOwn)
  const since = ownAt < 0 ? [] : entries.slice(ownAt + 1)
  if (since.length > 0) return { ok: true, entries: since, thread }

  const seen = new Set(entries.map(({ id }) => id))
  const unseen = (found: ThreadEntry[]) => found.filter(({ id }) => !seen.has(id))
  return new Promise(resolve => {
    const timers: NodeJS.Timeout[] = []
    let stopListening: (() => void) | undefined
    let isOver = false
    const end = (answer: Omit<ThreadWaited, 'ok'>) => {
      if (isOver) return
      isOver = true
      for (const timer of timers) clearTimeout(timer)
      stopListening?.()
      resolve({ ok: true, ...answer })
    }
    const look = async () => {
      const now = isOver ? undefined : await read().catch(() => undefined)
      const found = now?.ok ? unseen(now.entries) : []
      if (now?.ok && found.length > 0) end({ entries: found, thread: now.thread })
    }
    const hear = async (ring: Ring) => {
      if (ring.kind !== 'threads' && ring.kind !== 'open') return
      const { threads, entries } = ring as ThreadRing
      if (Array.isArray(threads) && thread.tk && !threads.includes(thread.tk)) return
      const rung = recordsWith<{ tk: string; entry: unknown }>(entries, 'tk').filter(({ tk }) => tk === thread.tk)
      const told = unseen(entriesIn(rung.map(({ entry }) => entry)))
      if (told.length > 0) return end({ entries: plainDeep(told).sort(threadOrder), thread })
      await look()
      if (!isOver) timers.push(...LOOK_AGAIN_MS.map(ms => setTimeout(look, ms)))
    }
    timers.push(setTimeout(() => end({ entries: [], thread, timedOut: true }), forMs))
    void onBoardRings(asked.team, ring => void hear(ring)).then(stop => {
      stopListening = stop
      if (isOver) stop()
      else void look()
    })
  })
}
