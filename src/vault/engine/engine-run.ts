import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { staleWaitMs } from '../cloud/vault-requests.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { lockEssentials } from '../never-share/lock-block.ts'
import { announceMoved, forgetMovedBy } from './copy-memos.ts'
import { fromAbove } from './from-above.ts'
import { type InvocationOptions, kelmInvocation, relayFor } from './invocation.ts'
import { type KelmResult, notRun, type ReadyInvocation } from './kelm-result.ts'
import { LOCAL_HISTORY_ONLY } from './output/sync-output.ts'
import { STALE_TOKEN } from './output/why-stopped.ts'
import { traced, traceStale } from './trace.ts'
import { asTransfer, transferKindOf } from './transfers.ts'
import { DOT } from './vault-paths.ts'
import { cloneDestination, makesSaves, type Verb, verbOf } from './verbs.ts'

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

type Minted = ReadyInvocation['minted']
type Attempt = { result: KelmResult; minted?: Minted }

/** Makes an attempt, and a second one with a fresh token when the vault found the first one's stale. */
async function withTokenRetry(
  root: string,
  args: readonly string[],
  repository: string | undefined,
  attempt: () => Promise<Attempt>,
): Promise<KelmResult> {
  const destination = cloneDestination(root, args)
  const existedBefore = destination !== undefined && existsSync(destination)
  const { result, minted } = await attempt()
  if (!staleTokenRetry(minted, result)) return result
  traceStale(args, result)
  forgetVaultJwt(minted?.repository)
  if (/changed since this token was minted/.test(result.out)) await sleep(staleWaitMs(result.out))
  if (destination) await fromAbove().clearRefusedClone({ destination, existedBefore, repository, args })
  return (await attempt()).result
}

/** Whether a run is to be made once more with a fresh token. */
export function staleTokenRetry(minted: Minted, result: KelmResult): boolean {
  if (!minted) return false
  return (!result.ok && STALE_TOKEN.test(result.out)) || LOCAL_HISTORY_ONLY.test(result.out)
}

/** The verbs that leave out what is never shared. */
const FILTERING_VERBS = new Set(['status', 'stage', 'commit', 'sync', 'dirty'])

/** Writes a copy's never-share essentials before a run that heeds them; answers why the run may not be made. */
async function essentialsRefusal(root: string, args: readonly string[]): Promise<KelmResult | undefined> {
  const run = verbOf(args)
  if (!FILTERING_VERBS.has(run.verb)) return undefined
  try {
    const unread = await fromAbove().needNeverShare(root)
    if (unread && makesSaves(run)) {
      return {
        ok: false,
        out: `the project's never-share list, which this copy's view leaves out, could not be read: ${unread}`,
      }
    }
    await lockEssentials(root)
    return undefined
  } catch (error) {
    const why = String(error instanceof Error ? error.message : error).slice(0, 200)
    const file = join(root, DOT, 'ignore')
    return { ok: false, out: `the never-share essentials could not be written to ${file}: ${why}` }
  }
}

export type EngineRun = Verb & {
  root: string
  args: readonly string[]
  offline: boolean
  /** The copy the run works on: what a clone writes, else the root. */
  copy: string
}

/** What happens around engine runs of some kind. What `before` answers is handed to the parts that follow the run. */
export type AroundRun<Kept = unknown> = {
  name: string
  /** The runs that this step is for. */
  concerns(run: EngineRun): boolean
  before?(run: EngineRun): Promise<Kept> | Kept
  /** However the run ended, also when the `before` of a later step failed. */
  always?(run: EngineRun, kept: Kept): Promise<void> | void
  succeeded?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
  failed?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
}

/** Tells the other processes that a copy's history moved. Every program has this step. */
export const HISTORY_MOVED: AroundRun = {
  name: 'history moved',
  concerns: () => true,
  succeeded: run => announceMoved(run.root, run.args),
}

let steps: readonly AroundRun[] = [HISTORY_MOVED]

/** A step of the list, whose parts agree on what `before` keeps. */
export function aroundStep<Kept>(step: AroundRun<Kept>): AroundRun {
  return step as AroundRun
}

/**
 * Sets what happens around engine runs, the whole list at once, when the program starts. The `before` parts run down the
 * list before the engine does, all other parts run down the list after it.
 */
export function setAroundRuns(list: readonly AroundRun[]): void {
  steps = list
}

/** Makes an engine run with everything that belongs around it. A step that fails before the run keeps it from being made. */
export async function aroundRun(
  root: string,
  args: readonly string[],
  offline: boolean,
  make: () => Promise<KelmResult>,
): Promise<KelmResult> {
  const run = { ...verbOf(args), root, args, offline, copy: cloneDestination(root, args) ?? root }
  const these = steps.filter(step => step.concerns(run)).map(work => ({ work, kept: undefined as unknown }))
  const begun: typeof these = []
  let result: KelmResult
  try {
    for (const step of these) {
      step.kept = await step.work.before?.(run)
      begun.push(step)
    }
    result = await make()
  } catch (error) {
    result = notRun(error)
  }
  // A failed run too may have moved the copy, and the steps below compare files with the save it stands on now.
  forgetMovedBy(run.copy, run)
  for (const { work, kept } of begun) await unhindered(run, work.name, () => work.always?.(run, kept))
  const ended = result.ok ? 'succeeded' : 'failed'
  for (const { work, kept } of these) await unhindered(run, work.name, () => work[ended]?.(run, result, kept))
  return result
}

/** The run is made: a step that fails after it changes neither its answer nor the steps that follow. */
async function unhindered(run: EngineRun, step: string, work: () => Promise<void> | void): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error(`[vault] ${run.copy}: ${step} after ${run.verb}: ${error instanceof Error ? error.message : error}`)
  }
}

export function resetForTests(): void {
  steps = [HISTORY_MOVED]
}
