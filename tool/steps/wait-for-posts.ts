import { threadWait, waitMs } from '../../src/vault/index.ts'
import type { ThreadTarget } from '../../src/vault/team/thread-target.ts'
import { answer, refuseCall } from '../answers/answer.ts'
import { entryLines } from '../answers/board-lines.ts'
import { whileWaiting } from '../answers/while-waiting.ts'
import type { Asked } from '../asked/project-named.ts'

const USUAL_MS = 10 * 60_000

/** Waits until somebody else writes in a thread, and shows what they wrote. */
export async function waitForPosts({ root }: Asked, target: ThreadTarget, time: string | undefined): Promise<void> {
  const forMs = waitMs(time, USUAL_MS)
  if (forMs === null) return refuseCall(NO_WAIT_TIME)
  const waited = threadWait(root, target, { forMs })
  answer(await whileWaiting('what somebody else writes next shows here', waited), ({ entries, timedOut, offline }) => {
    if (offline) return 'the vault cannot be reached: whether somebody wrote is not known'
    return timedOut ? 'nobody else wrote in that time' : entryLines(entries)
  })
}

export const NO_WAIT_TIME = 'how long? A time from a second to a day, like 90s, 5m or 2h'
