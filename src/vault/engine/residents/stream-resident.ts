import { LONGEST_TIMER_MS } from '../../../base/time-limit.ts'
import type { KelmResult, RingRecord } from '../kelm-result.ts'
import { lineTail } from '../output/line-tail.ts'
import { type StopOptions, streamStops } from '../stream-stops.ts'
import { movesHistory, verbOf } from '../verbs.ts'
import { residentCall } from './resident-call.ts'
import { newStopper } from './resident-pool.ts'

type Run = StopOptions & { onLine?: ((line: string) => void) | undefined; ring?: RingRecord | undefined }

/** Makes a streamed run on a resident engine. No answer: it is to be a process of its own. */
export async function streamThroughResident(
  root: string,
  args: readonly string[],
  token: string | undefined,
  run: Run,
): Promise<KelmResult | undefined> {
  if (run.signal?.aborted) return { ok: false, out: 'stopped: before it began' }
  const tail = lineTail()
  const stopper = newStopper()
  const stops = streamStops(run, stopper.stop)
  const result = await residentCall(root, args, LONGEST_TIMER_MS, {
    mode: args.includes('--json') ? 'json' : 'text',
    token,
    // A read whose rows were told must not tell them again; what changes the copy is finished by making it again.
    once: token !== undefined || (movesHistory(verbOf(args)) ? false : 'told'),
    streamed: true,
    ring: run.ring,
    stopper,
    onLine(line) {
      stops.heard()
      tail.add(line)
      run.onLine?.(line)
    },
  })
  const reason = stops.end()
  if (reason) tail.add(reason)
  else if (!result) return undefined
  else if (result.out) tail.add(result.out.trimEnd())
  return { ok: result?.ok === true && !reason, out: tail.text() }
}
