import type { ActionDefinition } from '../../../src/vault/rules/action-fields.ts'
import type { CloudState } from './cloud-state.ts'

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

export function insertRun(state: CloudState, fields: Omit<Run, 'id'>): Run {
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

export function dropRun(state: CloudState, { id }: Run): void {
  state.prepare('DELETE FROM runs WHERE id = ?').run(id)
}

export function nextRunNumber(state: CloudState, project: string): number {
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
