import { asFields } from '../../base/json-of.ts'
import type { ActionDefinition, ActionKind, ActionOs } from '../rules/action-types.ts'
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
