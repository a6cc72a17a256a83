import { resolve } from 'node:path'
import { LONGEST_TIMER_MS } from '../../../base/time-limit.ts'
import { switches } from '../environment-switches.ts'
import { kelmInvocation, LOCKED_VAR, TOKEN_VAR } from '../invocation.ts'
import type { KelmResult, RingRecord } from '../kelm-result.ts'
import { lineTail } from '../output/output-lines.ts'
import { type StopOptions, streamStops } from '../time-limits.ts'
import { hasDot } from '../vault-paths.ts'
import { movesHistory, verbOf } from '../verbs.ts'
import { ensureDaemon } from './engine-daemon.ts'
import { pipeCall } from './pipe-client.ts'
import { closePipeServer } from './pipe-server.ts'
import { newStopper, poolCall, type ResidentOptions, stopPool } from './resident-pool.ts'

/**
 * Hands the arguments of a prepared run to a resident engine of this process, or over the pipe to one of another
 * process. No answer means that the run is to be made another way.
 */
export async function residentCall(
  folder: string,
  args: readonly string[],
  timeoutMs: number,
  options: ResidentOptions = {},
): Promise<KelmResult | undefined> {
  // The process that serves the pipe stands in another folder.
  const root = resolve(folder)
  if (switches().residents) return poolCall(root, args, timeoutMs, options)
  if (!switches().pipeClient) return undefined
  const result = await pipeCall(root, args, timeoutMs, options)
  if (result || options.stopper?.stopped || !(await ensureDaemon())) return result
  return pipeCall(root, args, timeoutMs, options)
}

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

/** The vault token with which an online run may go to a resident, or nothing. */
export function residentTakesOnline(
  folder: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
): string | undefined {
  const { residentOnline, residents, pipeClient } = switches()
  if (!residentOnline || !(residents || pipeClient) || env[LOCKED_VAR]) return undefined
  const { verb } = verbOf(args)
  if (verb === 'clone' || verb === 'repository' || args.includes('--identity') || !hasDot(folder)) return undefined
  return env[TOKEN_VAR] || undefined
}

const DIFF_MS = 60_000

/** The `--json diff` of a copy through a resident engine, or nothing when none is to be had. */
export async function residentDiffJson(folder: string): Promise<KelmResult | undefined> {
  if (!(switches().residents || switches().pipeClient)) return undefined
  const invocation = await kelmInvocation(folder, ['--json', 'diff'], { offline: true })
  if (invocation.fail !== undefined) return undefined
  return residentCall(folder, invocation.args, DIFF_MS)
}

/** Ends this process's residents and its pipe for good. */
export function stopResidents(): void {
  stopPool()
  closePipeServer()
}
