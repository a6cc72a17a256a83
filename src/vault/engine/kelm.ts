import { aroundRun } from './around-runs.ts'
import { asTransfer, transferKindOf } from './buses.ts'
import { childRun } from './child-run.ts'
import { essentialsRefusal } from './essentials.ts'
import { type InvocationOptions, kelmInvocation } from './invocation.ts'
import { relayFor } from './kelm-env.ts'
import type { KelmResult, ReadyInvocation } from './kelm-result.ts'
import { kelmWorking } from './kelm-stream.ts'
import { markOlder } from './read-context.ts'
import { residentCall, residentTakesOffline, residentTakesOnline } from './resident-call.ts'
import { residentsStopped } from './resident-pool.ts'
import { type Attempt, withTokenRetry } from './token-retry.ts'
import { traced } from './trace.ts'
import { verbOf } from './verbs.ts'

const TIMEOUT_MS = 120_000
/** A stage or commit that may take this long is made as a long working run. */
const SCAN_MS = 1_800_000
const WORKING_VERBS = new Set(['stage', 'commit'])
const ENDING: KelmResult = { ok: false, out: 'kelm not started: the process is ending\n' }

export type KelmOptions = InvocationOptions & {
  /** The whole time the run may take; 120 s when absent. */
  timeoutMs?: number
}

/** Runs the engine once in a project folder. Failures and refusals are answered, never thrown. */
export async function kelm(root: string, args: readonly string[], options: KelmOptions = {}): Promise<KelmResult> {
  const offline = options.offline ?? false
  if (isLongWork(args, options)) return kelmWorking(root, args, offline)
  const refusal = await essentialsRefusal(root, args)
  if (refusal) return refusal
  return asTransfer(transferKindOf(args, offline), async () =>
    markOlder(await traced(args, () => aroundRun(root, args, offline, () => kelmRunOnce(root, args, options)))),
  )
}

function isLongWork(args: readonly string[], { timeoutMs = TIMEOUT_MS, repoHint, alsoRepos }: KelmOptions): boolean {
  return timeoutMs >= SCAN_MS && !repoHint && !alsoRepos && WORKING_VERBS.has(verbOf(args).verb)
}

/** One run with its guards, token and retry, but none of the steps around runs: for the steps themselves. */
export async function kelmRunOnce(
  root: string,
  args: readonly string[],
  options: KelmOptions = {},
): Promise<KelmResult> {
  return withTokenRetry(root, args, options.repoHint, () => attempt(root, args, options))
}

async function attempt(root: string, args: readonly string[], options: KelmOptions): Promise<Attempt> {
  const invocation = await kelmInvocation(root, args, options)
  if (invocation.fail !== undefined) return { result: { ok: false, out: invocation.fail } }
  if (residentsStopped()) return { result: ENDING }
  const stopRelay = relayFor(invocation)
  try {
    const { timeoutMs = TIMEOUT_MS, offline = false } = options
    const result = await throughResident(root, invocation, timeoutMs, offline)
    if (!result && residentsStopped()) return { result: ENDING }
    return { result: result ?? (await childRun(invocation, root, timeoutMs)), minted: invocation.minted }
  } finally {
    stopRelay()
  }
}

async function throughResident(
  root: string,
  { args, env }: ReadyInvocation,
  timeoutMs: number,
  offline: boolean,
): Promise<KelmResult | undefined> {
  if (offline) return residentTakesOffline(args, env) ? residentCall(root, args, timeoutMs) : undefined
  const token = residentTakesOnline(root, args, env)
  if (!token) return undefined
  const mode = args.includes('--json') ? 'json' : 'text'
  return residentCall(root, args, timeoutMs, { mode, token, once: true })
}
