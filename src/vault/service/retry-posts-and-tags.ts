import type { Drained } from '../tags/tag-outbox.ts'
import { drainThreadSpool, pendingThreadCalls, postsNotSent } from '../team/outbox.ts'
import { boardDirOf } from '../team/team-board.ts'
import type { RingNews } from './service-host.ts'

const FIRST_MS = 5000
const MOST_MS = 60_000

/** When to try again what the vault would not take: ever more rarely, as one in trouble is not helped by more requests. */
type Slowing = {
  isDue(): boolean
  /** How the last try went. */
  note(failed: boolean): void
  /** There is a reason to try at once. */
  hurry(): void
}

export function slowing(): Slowing {
  let pause = 0
  let dueAt = 0
  return {
    isDue: () => performance.now() >= dueAt,
    note(failed) {
      pause = failed ? Math.min(Math.max(2 * pause, FIRST_MS), MOST_MS) : 0
      dueAt = performance.now() + pause
    },
    hurry() {
      dueAt = 0
    },
  }
}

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

const REFUSALS_MOST = 300

/** What there is to tell once what waited for the vault was sent, or could not be; nothing when nothing moved. */
export function outboxNews({ sent, left, offline, refused }: Drained, waiting: string): RingNews | undefined {
  const refusals = refused.length > 0 ? `refused: ${refused.join('; ')}`.slice(0, REFUSALS_MOST) : undefined
  const error = offline ? `${left} ${waiting}: the vault could not be reached` : refusals
  if (sent === 0 && error === undefined) return undefined
  return { kind: 'outbox', at: Date.now(), applied: sent > 0 && left === 0, ...(error !== undefined && { error }) }
}

export function outboxFailed(error: unknown): RingNews {
  return { kind: 'outbox', at: Date.now(), applied: false, error: (error as Error).message }
}
