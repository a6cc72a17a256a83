import { setTimeout as wait } from 'node:timers/promises'
import { isBusyStatus } from '../cloud/ask-cloud.ts'

/** The cloud gives a run whose machine says nothing for about as long to another. */
const AWAY_MS = 120_000
const FIRST_MS = 500
const MOST_MS = 15_000

type Answer = { ok: boolean; status?: unknown; code?: unknown }

/** Asks again, ever more slowly, while the cloud gives no answer or says that it has none now. */
export async function whileAway<Given extends Answer>(
  ask: () => Promise<Given>,
  isWanted: () => boolean = () => true,
): Promise<Given> {
  const end = performance.now() + AWAY_MS
  for (let pause = FIRST_MS; ; pause = Math.min(2 * pause, MOST_MS)) {
    const answer = await ask()
    const isAway = !answer.ok && (answer.code === 'offline' || isBusyStatus(Number(answer.status)))
    if (!isAway || !isWanted() || performance.now() + pause > end) return answer
    await wait(pause)
  }
}
