import { aroundRun } from './around-runs.ts'
import { type InvocationOptions, kelmInvocation } from './invocation.ts'
import { relayFor } from './kelm-env.ts'
import type { KelmResult, ReadyInvocation } from './kelm-result.ts'
import { asTransfer, transferKindOf } from './live-transfers.ts'
import { withTokenRetry } from './token-retry.ts'
import { traced } from './trace.ts'
import { essentialsRefusal } from './write-never-share.ts'

/** The way a prepared call is made: through a resident engine, or as a process of its own. */
export type Way = (invocation: ReadyInvocation) => Promise<KelmResult>

/** Makes one engine run with everything that belongs to it. Failures and refusals are answered, never thrown. */
export async function engineRun(
  root: string,
  args: readonly string[],
  options: InvocationOptions,
  way: Way,
): Promise<KelmResult> {
  const refusal = await essentialsRefusal(root, args)
  if (refusal) return refusal
  const offline = options.offline ?? false
  return asTransfer(transferKindOf(args, offline), () =>
    traced(args, () => aroundRun(root, args, offline, () => bareEngineRun(root, args, options, way))),
  )
}

/** One run with its guards, token and second try, but none of the steps around runs: for the steps themselves. */
export function bareEngineRun(
  root: string,
  args: readonly string[],
  options: InvocationOptions,
  way: Way,
): Promise<KelmResult> {
  return runOutside(root, args, options, way, options.repoHint)
}

/** The same in a folder that is no project; a large part of a refused clone is kept only for a repository named. */
export function runOutside(
  folder: string,
  args: readonly string[],
  options: InvocationOptions,
  way: Way,
  keepFor?: string,
): Promise<KelmResult> {
  return withTokenRetry(folder, args, keepFor, async () => {
    const invocation = await kelmInvocation(folder, args, options)
    if (invocation.fail !== undefined) return { result: { ok: false, out: invocation.fail } }
    const stopRelay = relayFor(invocation)
    try {
      return { result: await way(invocation), minted: invocation.minted }
    } finally {
      stopRelay()
    }
  })
}
