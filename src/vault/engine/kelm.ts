import { LONGEST_TIMER_MS } from '../../base/time-limit.ts'
import { childRun } from './child-run.ts'
import { bareEngineRun, engineRun, type Way } from './engine-run.ts'
import type { InvocationOptions } from './invocation.ts'
import type { KelmResult, ReadyInvocation, RingRecord } from './kelm-result.ts'
import { inRead, markOlder, noteOlder, olderLineKind } from './older-saves.ts'
import { residentCall, residentTakesOnline, streamThroughResident } from './residents/resident-call.ts'
import { residentsStopped } from './residents/resident-pool.ts'
import { LONG_WORK_MS, TRANSFER_IDLE_MS, timeLimit, WORK_IDLE_MS } from './time-limits.ts'
import { traceExited, tracingLines } from './trace.ts'
import { bringBackEnv, tellTransferLine, transferLinesHeard } from './transfers.ts'
import { makesSaves, verbOf } from './verbs.ts'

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
  return timeoutMs >= LONG_WORK_MS && !repoHint && !alsoRepos && makesSaves(verbOf(args))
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

export type StreamOptions = {
  offline?: boolean
  /**
   * The run is stopped when this has passed, however lively it is. When absent it may take as long as such runs usually
   * do; one that ends when it falls silent has no ceiling.
   */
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
  /** Offers an offline run to a resident engine first, as short as its start is. */
  viaResident?: boolean
}

/** Runs the engine and hands over each line as it comes; the answer's `out` keeps the last 60 lines. */
export function kelmStream(root: string, args: readonly string[], options: StreamOptions = {}): Promise<KelmResult> {
  const { offline = false, scopeTo } = options
  return watchingForOlder(options.onLine ?? (() => {}), onLine =>
    engineRun(
      root,
      args,
      { offline, repoHint: scopeTo },
      streamWay(root, args, { ...options, onLine: tracingLines(onLine) }),
    ),
  )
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

function streamWay(root: string, args: readonly string[], options: StreamOptions): Way {
  const { offline = false, env = {} } = options
  const run = { ...options, ceilingMs: options.ceilingMs ?? (options.idleMs ? LONGEST_TIMER_MS : timeLimit(args)) }
  const mayShare = Object.keys(env).length === 0
  return async invocation => {
    const token = mayShare && !offline ? residentTakesOnline(root, invocation.args, invocation.env) : undefined
    const local = mayShare && offline && options.viaResident
    const result =
      (token || local ? await streamThroughResident(root, invocation.args, token, run) : undefined) ??
      (await childRun(root, { ...invocation, env: { ...invocation.env, ...env } }, run))
    traceExited(args)
    return result
  }
}

/** A long stage or commit: no ceiling, stopped once it falls silent. */
function kelmWorking(root: string, args: readonly string[], offline: boolean): Promise<KelmResult> {
  return kelmStream(root, ['--debug', ...args], { offline, idleMs: WORK_IDLE_MS, viaResident: true })
}

const PROGRESS = '[Debug] '

type TransferOptions = Pick<StreamOptions, 'onLine' | 'signal' | 'env' | 'ring' | 'scopeTo'>

/** A push, sync or clone: online, with the engine's progress lines, stopped once it falls silent. */
export function kelmTransfer(
  root: string,
  args: readonly string[],
  options: TransferOptions = {},
): Promise<KelmResult> {
  const { verb } = verbOf(args)
  return kelmStream(root, ['--debug', ...args], {
    ...options,
    idleMs: TRANSFER_IDLE_MS,
    env: { ...options.env, ...bringBackEnv(root) },
    onLine(line) {
      if (line.startsWith(PROGRESS) && transferLinesHeard())
        tellTransferLine({ path: root, verb, line: line.slice(PROGRESS.length).trim() })
      options.onLine?.(line)
    },
  })
}
