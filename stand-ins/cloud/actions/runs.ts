import type { ActionDefinition } from '../../../src/vault/rules/action-types.ts'
import { type Cloud, now } from '../cloud-context.ts'
import type { CloudState } from '../cloud-state.ts'
import { projectById } from '../projects.ts'
import type { BranchMove } from '../vault-types.ts'
import { actionWriters, definitionAt } from './definitions.ts'

export type ChangedFile = { path: string; kind: 'added' | 'changed' | 'deleted' }

/** Which machine carries a run out, and until when. */
type Lease = {
  id: string
  machine: string
  name: string
  account: string
  ends: number
  /** When the machine was last heard of. */
  heard: number
}

/**
 * One run of an action on a branch: `waiting` behind another one, `offered` to the machines that may claim it, `claimed`
 * by one of them, `saved` once what it made has landed, and `ended`.
 */
export type Run = {
  id: number
  project: string
  action: string
  branch: string
  branchName: string
  /** Counted for each project, from the moment that the run is offered. */
  number?: number
  state: 'waiting' | 'offered' | 'claimed' | 'saved' | 'ended'
  save: string
  saveNumber: number
  def: ActionDefinition
  trigger: string
  inputs: Record<string, string>
  changed: ChangedFile[]
  /** The actions whose saves led here; none of them runs again for this one's. */
  chain: string[]
  /** Who set it off. */
  account: string
  /** Others whose doing is in it: whose inputs it takes along, whose machine made the save that it follows. */
  hands: string[]
  /** Who saved to its branch since: starting it anew for that save is their doing. */
  movedBy?: string
  approved?: { name: string; at: number }
  attempts: number
  lease?: Lease
  made?: string
  outcome?: 'ok' | 'nothing' | 'failed' | 'stale' | 'expired'
  why?: string
  seconds?: number
  queuedAt: number
  offeredAt?: number
  startedAt?: number
  finishedAt?: number
}

/** The runs of one action on one branch. */
export type RunPlace = { action: string; branch: string }

/** The run that is offered or under way for an action on a branch. */
export function currentRun(state: CloudState, project: string, action: string, branch: string): Run | undefined {
  return newest(state, project, action, branch, "state IN ('offered', 'claimed', 'saved')")
}

export function waitingRun(state: CloudState, project: string, action: string, branch: string): Run | undefined {
  return newest(state, project, action, branch, "state = 'waiting'")
}

export function endedRun(state: CloudState, project: string, action: string, branch: string): Run | undefined {
  return newest(state, project, action, branch, "state = 'ended'")
}

export function runByNumber(state: CloudState, project: string, number: number): Run | undefined {
  return run(state.prepare('SELECT id, run FROM runs WHERE project = ? AND number = ?').get(project, number))
}

/** The actions that ever ran on a branch, a page at a time. */
export function actionLines(
  state: CloudState,
  project: string,
  after: number,
  limit: number,
): { place: number; action: string; branch: string }[] {
  const rows = state.prepare(
    `SELECT min(id) AS place, action, branch FROM runs WHERE project = ?
     GROUP BY action, branch HAVING place > ? ORDER BY place LIMIT ?`,
  )
  return rows.all(project, after, limit) as { place: number; action: string; branch: string }[]
}

export function runsOf(state: CloudState, project: string, limit: number): Run[] {
  const rows = state.prepare('SELECT id, run FROM runs WHERE project = ? ORDER BY id DESC LIMIT ?')
  return rows.all(project, limit).map(row => run(row)!)
}

/** An action's runs that came to an end, on any branch; the newest first. */
export function endedRuns(state: CloudState, project: string, action: string): Run[] {
  const rows = state.prepare(
    "SELECT id, run FROM runs WHERE project = ? AND action = ? AND state = 'ended' ORDER BY id DESC",
  )
  return rows.all(project, action).map(row => run(row)!)
}

/** Every run that somebody carries out, or could. */
export function openRuns(state: CloudState): Run[] {
  const rows = state.prepare("SELECT id, run FROM runs WHERE state <> 'ended' ORDER BY id").all()
  return rows.map(row => run(row)!)
}

function insertRun(state: CloudState, fields: Omit<Run, 'id'>): Run {
  const { project, action, branch } = fields
  const { lastInsertRowid } = state
    .prepare("INSERT INTO runs (project, action, branch, state, run) VALUES (?, ?, ?, 'waiting', '{}')")
    .run(project, action, branch)
  const made = { ...fields, id: Number(lastInsertRowid) }
  keepRun(state, made)
  return made
}

export function keepRun(state: CloudState, run: Run): void {
  state
    .prepare('UPDATE runs SET number = ?, state = ?, run = ? WHERE id = ?')
    .run(run.number ?? null, run.state, JSON.stringify(run), run.id)
}

function dropRun(state: CloudState, { id }: Run): void {
  state.prepare('DELETE FROM runs WHERE id = ?').run(id)
}

function nextRunNumber(state: CloudState, project: string): number {
  const next = state.prepare('SELECT coalesce(max(number), 0) + 1 FROM runs WHERE project = ?')
  return next.pluck().get(project) as number
}

export function keepLog(state: CloudState, { id }: Run, log: string): void {
  state.prepare('INSERT OR REPLACE INTO run_logs (run, log) VALUES (?, ?)').run(id, log)
}

export function logOf(state: CloudState, { id }: Run): string | undefined {
  return state.prepare('SELECT log FROM run_logs WHERE run = ?').pluck().get(id) as string | undefined
}

function newest(state: CloudState, project: string, action: string, branch: string, which: string): Run | undefined {
  const rows = state.prepare(
    `SELECT id, run FROM runs WHERE project = ? AND action = ? AND branch = ? AND ${which} ORDER BY id DESC LIMIT 1`,
  )
  return run(rows.get(project, action, branch))
}

function run(row: unknown): Run | undefined {
  if (row === undefined) return undefined
  const { id, run } = row as { id: number; run: string }
  // Runs kept by an older cloud name no hands.
  return { hands: [], ...(JSON.parse(run) as Omit<Run, 'hands'>), id }
}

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

type RunEnd = Pick<Run, 'outcome' | 'why' | 'seconds'>

/** Ends a run, and offers the one that waited behind it. */
export function endRun(cloud: Cloud, run: Run, end: RunEnd): void {
  const ended: Run = { ...run, ...end, state: 'ended', finishedAt: now(cloud) }
  keepRun(cloud.state, ended)
  tellRun(cloud, ended)
  const waiting = waitingRun(cloud.state, run.project, run.action, run.branch)
  if (end.outcome === 'stale') startAgain(cloud, run, waiting)
  else if (waiting) offer(cloud, waiting)
}

const ATTEMPTS_MOST = 3
const OFFERED_MOST_MS = 7 * 24 * 60 * 60 * 1000
/** After so long, a machine that says nothing counts as gone: it says something every 30 seconds. */
const SILENCE_MS = 120_000

/** Takes runs off machines that are gone, and ends those that no machine took. */
export function endLostRuns(cloud: Cloud): void {
  for (const run of openRuns(cloud.state)) {
    const fate = fateOf(cloud, run)
    if (fate === 'offer again') offerAgain(cloud, run)
    else if (fate) endRun(cloud, run, fate)
  }
}

function fateOf(cloud: Cloud, run: Run): RunEnd | 'offer again' | undefined {
  const { state, lease, offeredAt = 0 } = run
  const isForgotten = state === 'offered' && offeredAt + OFFERED_MOST_MS < now(cloud)
  if (isForgotten) return { outcome: 'expired', why: 'no machine took it' }
  if (!lease || (state !== 'claimed' && state !== 'saved')) return undefined
  const isLate = lease.ends < now(cloud)
  if (!isLate && lease.heard + (cloud.switches.runSilenceMs ?? SILENCE_MS) >= now(cloud)) return undefined
  // Its save has landed: only the report is missing.
  if (state === 'saved') return { outcome: 'ok', why: `${lease.name} sent no log` }
  if (isLate) return { outcome: 'expired', why: `${lease.name} ran out of time` }
  if (run.attempts < ATTEMPTS_MOST) return 'offer again'
  return { outcome: 'expired', why: `${lease.name} and others before it went away during the run` }
}

/** Offers a run whose machine was not heard of any more to the others. */
function offerAgain(cloud: Cloud, { lease: _, ...run }: Run): void {
  offer(cloud, run)
}

/** What waits on a branch is for its newest save: for an older one it would end as soon as it began. */
export function keepUp(cloud: Cloud, { repository, branch, head }: BranchMove): void {
  for (const run of pendingRuns(cloud.state, repository, branch)) {
    if (run.save === head) continue
    const isDefined = definitionAt(cloud.vault.repository(repository)!, head, run.action)?.def !== undefined
    // Whoever set it off still does, so that it waits for approval as before.
    if (isDefined) startAgain(cloud, { ...run, hands: [...run.hands, run.account] }, undefined)
    else withdraw(cloud, run, 'the branch has no such action any more')
  }
}

/** What waits on a branch that was deleted is not to be run. */
export function withdrawRuns(cloud: Cloud, project: string, branch: string): void {
  for (const run of pendingRuns(cloud.state, project, branch)) withdraw(cloud, run, 'its branch was deleted')
}

/** The runs for a branch that no machine has begun. */
function pendingRuns(state: CloudState, project: string, branch: string): Run[] {
  const isPending = (run: Run) => run.state === 'offered' || run.state === 'waiting'
  return openRuns(state).filter(run => isPending(run) && run.project === project && run.branch === branch)
}

function withdraw(cloud: Cloud, run: Run, why: string): void {
  if (run.state === 'offered') endRun(cloud, run, { outcome: 'expired', why })
  // Nobody has been told of its number yet.
  else dropRun(cloud.state, run)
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
