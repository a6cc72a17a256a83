import type { ActionDefinition } from '../../../src/vault/rules/action-fields.ts'
import type { BranchMove } from '../../store/vault-side.ts'
import { type Cloud, now } from '../cloud-context.ts'
import { projectById } from '../state/projects.ts'
import {
  type ChangedFile,
  currentRun,
  dropRun,
  insertRun,
  keepRun,
  nextRunNumber,
  openRuns,
  type Run,
  waitingRun,
} from '../state/runs.ts'
import { actionWriters } from './action-writers.ts'
import { definitionAt } from './definitions.ts'

type NewRun = Pick<Run, 'project' | 'branch' | 'branchName' | 'save' | 'saveNumber' | 'trigger' | 'account'> & {
  def: ActionDefinition
  inputs?: Record<string, string>
  changed?: ChangedFile[]
  chain?: string[]
  hands?: string[]
}

/**
 * Sets an action off. On each branch one run of it is under way and one waits at most: what comes while a run has not
 * begun goes into it, which then is for the newest save.
 */
export function setOff(cloud: Cloud, given: NewRun): Run {
  const saves = cloud.vault.repository(given.project)!
  const asked = {
    ...given,
    hands: [...(given.hands ?? []), ...actionWriters(cloud.state, saves, given.save, given.def.id)],
  }
  const { project, branch, def } = asked
  const current = currentRun(cloud.state, project, def.id, branch)
  const begun = current !== undefined && current.state !== 'offered'
  const before = begun ? waitingRun(cloud.state, project, def.id, branch) : current
  if (!before) {
    const run = insertRun(cloud.state, {
      ...{ inputs: {}, changed: [], chain: [], hands: [] },
      ...asked,
      action: def.id,
      state: 'waiting',
      attempts: 0,
      queuedAt: now(cloud),
    })
    return begun ? tellRun(cloud, run) : offer(cloud, run)
  }
  // What was approved was another save.
  const { approved: _, ...rest } = before
  const run = {
    ...rest,
    ...asked,
    inputs: { ...before.inputs, ...asked.inputs },
    changed: together(before.changed, asked.changed ?? []),
    chain: [...new Set([...before.chain, ...(asked.chain ?? [])])],
    hands: [...new Set([...before.hands, ...(asked.hands ?? []), ...(asked.inputs ? [] : inputsHand(before))])],
  }
  keepRun(cloud.state, run)
  return tellRun(cloud, run)
}

export type RunEnd = Pick<Run, 'outcome' | 'why' | 'seconds'>

/** Ends a run, and offers the one that waited behind it. */
export function endRun(cloud: Cloud, run: Run, end: RunEnd): void {
  const ended: Run = { ...run, ...end, state: 'ended', finishedAt: now(cloud) }
  keepRun(cloud.state, ended)
  tellRun(cloud, ended)
  const waiting = waitingRun(cloud.state, run.project, run.action, run.branch)
  if (end.outcome === 'stale') startAgain(cloud, run, waiting)
  else if (waiting) offer(cloud, waiting)
}

/** Offers a run whose machine was not heard of any more to the others. */
export function offerAgain(cloud: Cloud, { lease: _, ...run }: Run): void {
  offer(cloud, run)
}

/** What waits on a branch is for its newest save: for an older one it would end as soon as it began. */
export function keepUp(cloud: Cloud, { repository, branch, head }: BranchMove): void {
  for (const run of openRuns(cloud.state)) {
    const isPending = run.state === 'offered' || run.state === 'waiting'
    if (!isPending || run.project !== repository || run.branch !== branch || run.save === head) continue
    // Whoever set it off still does, so that it waits for approval as before.
    startAgain(cloud, { ...run, hands: [...run.hands, run.account] }, undefined)
  }
}

/** A run that the branch has passed by is run for the branch's newest save, with all that changed since. */
function startAgain(cloud: Cloud, run: Run, waiting: Run | undefined): void {
  const saves = cloud.vault.repository(run.project)
  const branch = saves?.branch(run.branch)
  if (waiting) dropRun(cloud.state, waiting)
  if (branch?.latest === undefined || branch.deleted) return
  const def = definitionAt(saves!, branch.latest, run.action)?.def
  if (!def) return
  setOff(cloud, {
    ...{ project: run.project, branch: run.branch, branchName: branch.name },
    ...{ def, save: branch.latest, saveNumber: branch.number },
    trigger: run.trigger,
    account: run.movedBy ?? waiting?.account ?? run.account,
    inputs: { ...run.inputs, ...waiting?.inputs },
    changed: together(run.changed, waiting?.changed ?? []),
    chain: run.chain,
    hands: [run, waiting].flatMap(one => (one ? [...one.hands, ...inputsHand(one)] : [])),
  })
}

/** Whoever gave a run its inputs, which stay with it when somebody else's save comes into it. */
function inputsHand({ inputs, account }: Run): string[] {
  return Object.keys(inputs).length > 0 ? [account] : []
}

function offer(cloud: Cloud, run: Run): Run {
  const number = run.number ?? nextRunNumber(cloud.state, run.project)
  const offered: Run = { ...run, number, state: 'offered', offeredAt: now(cloud) }
  keepRun(cloud.state, offered)
  return tellRun(cloud, offered)
}

/** Tells the project's people, and the machines of its team when there is something to claim. */
export function tellRun(cloud: Cloud, run: Run): Run {
  const { project, action, branch, state } = run
  const frame = { v: 1, kind: 'run', action, branch, state }
  cloud.bells.ring(project, frame)
  const team = projectById(cloud.state, project)?.team
  if (state === 'offered' && team !== undefined) cloud.bells.ringRunners(team, { ...frame, project })
  return run
}

function together(before: ChangedFile[], after: ChangedFile[]): ChangedFile[] {
  return [...new Map([...before, ...after].map(file => [file.path, file])).values()]
}
