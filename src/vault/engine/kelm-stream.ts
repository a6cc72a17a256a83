import { aroundRun } from './around-runs.ts'
import { asTransfer, transferKindOf } from './buses.ts'
import { essentialsRefusal } from './essentials.ts'
import { kelmInvocation } from './invocation.ts'
import { relayFor } from './kelm-env.ts'
import type { KelmResult, RingRecord } from './kelm-result.ts'
import { olderLineKind } from './older-saves.ts'
import { inRead, markOlder, noteOlder } from './read-context.ts'
import { residentTakesOffline, residentTakesOnline } from './resident-call.ts'
import { streamChild } from './stream-child.ts'
import { streamResident } from './stream-resident.ts'
import { type Attempt, withTokenRetry } from './token-retry.ts'
import { traced, traceExited, tracingLines } from './trace.ts'

/** The longest a timer can wait: no ceiling in practice. */
const NO_CEILING_MS = 2 ** 31 - 1
const WORK_IDLE_MS = 30 * 60_000

export type StreamOptions = {
  offline?: boolean
  /** The run is stopped when this has passed, however lively it is. No ceiling when absent. */
  ceilingMs?: number
  /** The run is stopped after this long without output. */
  idleMs?: number
  onLine?: ((line: string) => void) | undefined
  /** Aborting stops the run as over the download limit. */
  signal?: AbortSignal | undefined
  /** Further environment of the engine; such a run is always a process of its own. */
  env?: Record<string, string> | undefined
  /** The news that a notification brought and that this run follows. */
  ring?: RingRecord | undefined
  /** The repository the vault token is for, when the folder is not, or not yet, a copy of it. */
  scopeTo?: string | undefined
  /** Offers an offline `--json` run to a resident engine first, as short as its start is. */
  viaResident?: boolean
}

/** Runs the engine and hands over each line as it comes; the answer's `out` keeps the last 60 lines. */
export async function kelmStream(
  root: string,
  args: readonly string[],
  options: StreamOptions = {},
): Promise<KelmResult> {
  const refusal = await essentialsRefusal(root, args)
  if (refusal) return refusal
  return asTransfer(transferKindOf(args, options.offline ?? false), () =>
    watchingForOlder(options.onLine ?? (() => {}), onLine =>
      traced(args, () => streamAround(root, args, { ...options, onLine: tracingLines(onLine) })),
    ),
  )
}

/** A long stage or commit: no ceiling, stopped after 30 minutes without output. */
export function kelmWorking(root: string, args: readonly string[], offline: boolean): Promise<KelmResult> {
  return kelmStream(root, ['--debug', ...args], { offline, idleMs: WORK_IDLE_MS })
}

/** Looks at every line for an older save: the tail that is kept may no longer hold the line that tells of it. */
async function watchingForOlder(
  onLine: (line: string) => void,
  run: (onLine: (line: string) => void) => Promise<KelmResult>,
): Promise<KelmResult> {
  if (!inRead()) return run(onLine)
  const seen = new Set<ReturnType<typeof olderLineKind>>()
  const result = await run(line => {
    seen.add(olderLineKind(line))
    onLine(line)
  })
  if (seen.has('record') || (seen.has('line') && !result.ok)) noteOlder()
  return markOlder(result)
}

function streamAround(root: string, args: readonly string[], options: StreamOptions): Promise<KelmResult> {
  return aroundRun(root, args, options.offline ?? false, async () => {
    const result = await withTokenRetry(root, args, options.scopeTo, () => attempt(root, args, options))
    traceExited(args)
    return result
  })
}

async function attempt(root: string, args: readonly string[], options: StreamOptions): Promise<Attempt> {
  const { offline = false, scopeTo, env = {} } = options
  const invocation = await kelmInvocation(root, args, { offline, repoHint: scopeTo })
  if (invocation.fail !== undefined) return { result: { ok: false, out: invocation.fail } }
  const stopRelay = relayFor(invocation)
  try {
    const run = { ...options, ceilingMs: options.ceilingMs ?? NO_CEILING_MS }
    const mayShare = Object.keys(env).length === 0
    const token = mayShare && !offline ? residentTakesOnline(root, invocation.args, invocation.env) : undefined
    const read = mayShare && offline && options.viaResident && residentTakesOffline(invocation.args, invocation.env)
    const result =
      (token || read ? await streamResident(root, invocation.args, token, run) : undefined) ??
      (await streamChild(root, { ...invocation, env: { ...invocation.env, ...env } }, run))
    return { result, minted: invocation.minted }
  } finally {
    stopRelay()
  }
}
