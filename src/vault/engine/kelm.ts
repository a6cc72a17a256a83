import { childRun } from './child-run.ts'
import { bareEngineRun, engineRun, type Way } from './engine-run.ts'
import type { InvocationOptions } from './invocation.ts'
import type { KelmResult, ReadyInvocation } from './kelm-result.ts'
import { kelmWorking } from './kelm-stream.ts'
import { markOlder } from './read-context.ts'
import { residentCall, residentTakesOnline } from './residents/resident-call.ts'
import { residentsStopped } from './residents/resident-pool.ts'
import { LONG_WORK_MS, timeLimit } from './time-limits.ts'
import { verbOf } from './verbs.ts'

const WORKING_VERBS = new Set(['stage', 'commit'])
const ENDING: KelmResult = { ok: false, out: 'kelm not started: the process is ending\n' }

export type KelmOptions = InvocationOptions & {
  /** The whole time the run may take, when it is another than such runs usually have. */
  timeoutMs?: number
}

/** Runs the engine once in a project folder. Failures and refusals are answered, never thrown. */
export async function kelm(root: string, args: readonly string[], options: KelmOptions = {}): Promise<KelmResult> {
  if (isLongWork(args, options)) return kelmWorking(root, args, options.offline ?? false)
  return markOlder(await engineRun(root, args, options, onceWay(root, options)))
}

function isLongWork(args: readonly string[], { timeoutMs = 0, repoHint, alsoRepos }: KelmOptions): boolean {
  return timeoutMs >= LONG_WORK_MS && !repoHint && !alsoRepos && WORKING_VERBS.has(verbOf(args).verb)
}

/** The same without the steps around runs: for the steps themselves. */
export function kelmRunOnce(root: string, args: readonly string[], options: KelmOptions = {}): Promise<KelmResult> {
  return bareEngineRun(root, args, options, onceWay(root, options))
}

function onceWay(root: string, { offline = false, ...options }: KelmOptions): Way {
  return async invocation => {
    const timeoutMs = options.timeoutMs ?? timeLimit(invocation.args)
    if (residentsStopped()) return ENDING
    const result = await throughResident(root, invocation, timeoutMs, offline)
    if (!result && residentsStopped()) return ENDING
    return result ?? childRun(root, invocation, { ceilingMs: timeoutMs, whole: true })
  }
}

async function throughResident(
  root: string,
  { args, env }: ReadyInvocation,
  timeoutMs: number,
  offline: boolean,
): Promise<KelmResult | undefined> {
  const mode = args.includes('--json') ? 'json' : 'text'
  if (offline) return residentCall(root, args, timeoutMs, { mode })
  const token = residentTakesOnline(root, args, env)
  return token ? residentCall(root, args, timeoutMs, { mode, token, once: true }) : undefined
}
