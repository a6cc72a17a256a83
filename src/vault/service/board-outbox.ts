import { drainThreadSpool, pendingThreadCalls, postsNotSent } from '../team/outbox.ts'
import { boardDirOf } from '../team/team-board.ts'
import { outboxFailed, outboxNews } from './outbox-news.ts'
import { type Slowing, slowing } from './retry-posts-and-tags.ts'
import type { RingNews } from './service-host.ts'

/** Every project of a team looks for its board's posts at the same moments; a post just handed over waits longer. */
const LOOK_MS = 500

/** The boards whose posts are being sent now. */
const sending = new Set<string>()
const lookedAt = new Map<string, number>()
const paces = new Map<string, Slowing>()

/**
 * Sends the posts that wait for a team's board, and tells how that went when there is anything to tell. `hurry` says
 * that the vault may be back.
 */
export function sendBoardOutbox(team: string, tell: (news: RingNews) => void, hurry = false): void {
  const pace = paces.get(team) ?? slowing()
  paces.set(team, pace)
  if (hurry) pace.hurry()
  if (sending.has(team) || !pace.isDue() || performance.now() - (lookedAt.get(team) ?? -LOOK_MS) < LOOK_MS) return
  lookedAt.set(team, performance.now())
  const dir = boardDirOf(team)
  if (pendingThreadCalls(dir) > 0) void send(dir, team, tell, pace)
}

async function send(dir: string, team: string, tell: (news: RingNews) => void, pace: Slowing): Promise<void> {
  sending.add(team)
  try {
    const drained = await drainThreadSpool(dir, team)
    pace.note(drained.left > 0)
    // An agent's post that the board refused is kept nowhere else: its text goes into the log.
    if (drained.dropped.length > 0) for (const line of postsNotSent(drained)) console.warn(`[board] ${team}: ${line}`)
    const news = outboxNews(drained, 'posts waiting')
    if (news) tell(news)
  } catch (error) {
    tell(outboxFailed(error))
  } finally {
    sending.delete(team)
  }
}
