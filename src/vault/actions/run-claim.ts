import { asFields } from '../../base/json-of.ts'
import { LONGEST_TIMER_MS } from '../../base/time-limit.ts'
import type { ActionDefinition, ActionKind, ActionOs } from '../rules/action-types.ts'
import { timeoutOf } from '../rules/run-timeout.ts'
import { askVault, type CloudAnswer, type CloudRefusal } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'
import { machineOf } from './runner-machine.ts'

/** A run that this machine has taken on. */
export type RunClaim = {
  run: number
  /** Presented unchanged with every beat and at the end. */
  lease: unknown
  /** The vault token that the run's one save is pushed with. */
  token: string
  /** In seconds since the epoch. */
  expires_at: number
  /** This machine as the cloud names it. */
  machine: string
  secrets?: Record<string, string>
  ask: {
    action: string
    branch: string
    branch_name?: string
    def: ActionDefinition
    save: string
    number: number
    changed?: { path: string; kind: ActionKind }[]
    inputs?: Record<string, unknown>
    trigger?: string
  }
}

export type RunOutcome = 'ok' | 'nothing' | 'failed' | 'stale'

export type RunReport = {
  run: number
  lease: unknown
  outcome: RunOutcome
  why?: string
  exit?: number
  made?: string
  seconds: number
  log: string
}

export async function claimRun(
  host: RunnerHost,
  repository: string,
  action: string,
  branch: string,
): Promise<({ ok: true } & RunClaim) | CloudRefusal> {
  const body = { machine: machineOf(host).id, os: thisOs() }
  const answer = await askVault(host, repository, `${runRoute(action, branch)}/claim`, body)
  if (answer.ok && !Array.isArray(asFields(asFields(answer.ask).def).steps))
    return { ok: false, error: "the vault's answer does not say what to run" }
  return answer as ({ ok: true } & RunClaim) | CloudRefusal
}

/** Keeps a claim alive; answers the save that the branch is on now. */
export function beatRun(host: RunnerHost, repository: string, { run, lease, ask }: RunClaim): Promise<CloudAnswer> {
  return askVault(host, repository, `${runRoute(ask.action, ask.branch)}/beat`, { run, lease })
}

export function finishRun(
  host: RunnerHost,
  repository: string,
  action: string,
  branch: string,
  report: RunReport,
): Promise<CloudAnswer> {
  return askVault(host, repository, `${runRoute(action, branch)}/finish`, report)
}

export function runnerClaim(repository: string, action: string, branch: string): ReturnType<typeof claimRun> {
  return claimRun(runnerHost(), repository, action, branch)
}

export function runnerFinish(
  repository: string,
  action: string,
  branch: string,
  report: RunReport,
): Promise<CloudAnswer> {
  return finishRun(runnerHost(), repository, action, branch, report)
}

/** The cloud gives branches as its addresses take them. */
export function runRoute(action: string, branch: string): string {
  return `/runs/${encodeURIComponent(action)}/${branch}`
}

function thisOs(): ActionOs {
  return process.platform === 'win32' ? 'windows' : process.platform === 'darwin' ? 'mac' : 'linux'
}

const BEAT_MS = 30_000
/** A run stops this long before its lease ends, so that it can still report. */
const LEAD_MS = 30_000

const LOOK_MS = 1000
/** Timers stand still while a machine sleeps, and the cloud gives its run to another: it asks at once when it wakes. */
const ASLEEP_MS = 10_000

/** Why a run must not go on: its lease nearly ends, another machine has it, or its branch has a newer save. */
export type StopReason = 'late' | 'lease' | 'moved'

export type RunGuards = { readonly stop: StopReason | undefined; end(): void }

/** How long a run that was claimed just now may take. */
export function leaseLeftMs({ expires_at, ask }: RunClaim): number {
  const left = expires_at * 1000 - LEAD_MS - Date.now()
  // A new lease can't have ended: then this computer's clock is wrong.
  return left > 0 ? left : timeoutOf(ask.def) * 60_000
}

/** Keeps a claim alive and says when its run must stop, at once to `onStop`. */
export function guardRun(
  claim: RunClaim,
  beat: ((claim: RunClaim) => Promise<CloudAnswer>) | undefined,
  onStop: () => void,
  beatMs = BEAT_MS,
): RunGuards {
  let stop: StopReason | undefined
  const stopFor = (reason: StopReason) => {
    stop ??= reason
    onStop()
  }
  const end = setTimeout(() => stopFor('late'), Math.min(leaseLeftMs(claim), LONGEST_TIMER_MS))
  let lookedAt = Date.now()
  let beatAt = lookedAt
  let hasSlept = false
  const look = async () => {
    const now = Date.now()
    hasSlept ||= now - lookedAt > ASLEEP_MS
    lookedAt = now
    if (!beat || (!hasSlept && now - beatAt < beatMs)) return
    beatAt = now
    const answer = await beat(claim).catch(() => null)
    if (answer?.ok && typeof answer.save === 'string' && answer.save !== claim.ask.save) stopFor('moved')
    const isGone = answer?.ok === false && answer.code === 'lease_gone'
    if (isGone) stopFor('lease')
    if (answer?.ok || isGone) hasSlept = false
  }
  const looking = setInterval(look, Math.min(LOOK_MS, beatMs))
  return {
    get stop() {
      return stop
    },
    end() {
      clearTimeout(end)
      clearInterval(looking)
    },
  }
}
