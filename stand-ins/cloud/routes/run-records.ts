import type { Cloud } from '../cloud-context.ts'
import { accountById } from '../state/accounts.ts'
import type { Access, Project } from '../state/projects.ts'
import type { Run } from '../state/runs.ts'
import { secretHands } from '../state/secrets.ts'
import { needsApproval, secretPlaces, waitsForApproval } from './run-approval.ts'

export function isHeld(run: Run, branch: string): boolean {
  return branch === run.branch || branch === run.branchName || (branch === 'default' && run.branchName === 'main')
}

/** A run that waits, is offered or is under way. Only the project's people learn who gives it what to do. */
export function toldOpen(cloud: Cloud, project: Project, { role }: Access, run: Run): Record<string, unknown> {
  const { number, state, approved } = run
  const approval = {
    needed: waitsForApproval(cloud, project, run),
    set_off_by: accountById(cloud.state, run.account)?.name ?? null,
    inputs: run.inputs,
    secrets: secretHands(cloud.state, secretPlaces(project), run.def.needs.secrets).map(({ name, setter }) => {
      return { name, set_by: accountById(cloud.state, setter)?.name ?? null }
    }),
    ...(approved && { approved_by: approved.name, at: approved.at }),
  }
  return {
    ...(number !== undefined && { run: number }),
    ...{ state, save: run.save, number: run.saveNumber, made: run.made ?? null, machine: run.lease?.name ?? null },
    at: run.startedAt ?? run.offeredAt ?? run.queuedAt,
    ...(role !== null && state === 'offered' && needsApproval(cloud, project, run) && { approval }),
  }
}

export function toldEnded(run: Run): Record<string, unknown> {
  return {
    ...{ run: run.number, outcome: run.outcome, save: run.save, number: run.saveNumber, made: run.made ?? null },
    ...{ why: run.why ?? null, machine: run.lease?.name ?? null, attempts: run.attempts, seconds: run.seconds ?? null },
    ...{ queued_at: run.queuedAt, started_at: run.startedAt ?? null, finished_at: run.finishedAt ?? null },
  }
}

/** A run in the project's history, its times in whole seconds. */
export function toldRow(run: Run): Record<string, unknown> {
  const seconds = (time: number | undefined) => (time === undefined ? null : Math.floor(time / 1000))
  return {
    ...{ action: run.action, branch: run.branch, branch_name: run.branchName },
    ...toldEnded(run),
    state: stateOf(run),
    queued_at: seconds(run.queuedAt),
    started_at: seconds(run.startedAt),
    finished_at: seconds(run.finishedAt),
  }
}

function stateOf({ state, outcome }: Run): string {
  if (state === 'claimed' || state === 'saved') return 'running'
  if (state !== 'ended') return state
  return outcome === 'stale' ? 'failed' : (outcome ?? 'ended')
}
