import { recordsWith, words } from '../../base/json-of.ts'
import { type EndedRun, type LiveEntry, type LiveRun, projectRuns } from './live-runs.ts'
import { askAccount, type CloudRefusal } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'
import { NOT_PUBLISHED, runProjectOf } from './runner-place.ts'

/** How far the account's history of runs may lag behind the vault when it does not say. */
const RUNS_BEHIND = 'up to six minutes'
/** Where a run without a number stands among those of its second. */
const NO_NUMBER = 1_000_000_000

/** One run of an action. Times are in whole seconds since the epoch. */
export type RunRow = {
  action: string
  branch: string
  branch_name?: string | null
  /** Missing while a run waits for a number. */
  run?: number
  /** "waiting", "offered", "running", "ok", "nothing", "expired", "failed" or "ended". */
  state: string
  save?: string
  number?: number
  made: string | null
  why: string | null
  machine: string | null
  attempts: number
  seconds: number | null
  queued_at?: number
  started_at: number | null
  finished_at: number | null
  /** What an offered run that somebody else set off waits for. */
  approval?: unknown
  /** Only for a run that was made through a connector. */
  by?: unknown
  for?: unknown
  connector?: unknown
}

type Runs = {
  ok: true
  project: string
  runs: RunRow[]
  behind: string
  history_error?: string
  live_error?: string
}

export async function projectRunsAll(project: string): Promise<Runs | CloudRefusal> {
  const repository = runProjectOf(project)
  return repository ? runsOf(runnerHost(), repository) : { ...NOT_PUBLISHED }
}

/** A project's runs, those on their way first: the account's history with what the vault has in flight laid over it. */
export async function runsOf(host: RunnerHost, repository: string): Promise<Runs | CloudRefusal> {
  const [live, history] = await Promise.all([
    projectRuns(host, repository),
    askAccount(host, `/api/runs?project=${repository}`),
  ])
  if (!live.ok && !history.ok) {
    const code = live.code ?? history.code
    return { ok: false, error: live.error || history.error, ...(code !== undefined && { code }) }
  }
  return {
    ok: true,
    project: repository,
    runs: laidTogether(recordsWith<RunRow>(history.runs, 'action', 'branch'), live.runs ?? []),
    behind: words(history.behind) ?? RUNS_BEHIND,
    ...(!history.ok && { history_error: history.error || 'the history could not be read' }),
    ...(!live.ok && { live_error: live.error || 'what is in flight could not be asked' }),
  }
}

export function laidTogether(history: readonly RunRow[], live: readonly LiveEntry[]): RunRow[] {
  const rows = new Map(history.map(row => [keyOf(row), row]))
  for (const entry of live) {
    for (const [key, row] of rows) {
      const passed = row.action === entry.action && row.branch === entry.branch && row.run !== entry.current?.run
      if (passed && (row.state === 'offered' || row.state === 'running')) rows.set(key, { ...row, state: 'ended' })
    }
    if (Number.isInteger(entry.ended?.run)) {
      const key = keyOf({ ...entry, run: entry.ended!.run! })
      const known = rows.get(key)
      if (!known || ['offered', 'running', 'ended'].includes(known.state))
        rows.set(key, endedRow(entry, entry.ended!, known))
    }
    for (const run of [entry.current, entry.waiting]) {
      if (!run) continue
      const key = keyOf({ ...entry, run: run.run })
      rows.set(key, goingRow(entry, run, rows.get(key)))
    }
  }
  return [...rows.values()].sort(inOrder)
}

function keyOf({ action, branch, run }: { action: string; branch: string; run?: number | undefined }): string {
  return JSON.stringify([action, branch, run ?? 'waiting'])
}

function endedRow(entry: LiveEntry, ended: EndedRun, known?: RunRow): RunRow {
  const name = known?.branch_name ?? entry.branch_name
  const queued = known?.queued_at ?? seconds(ended.queued_at)
  return {
    action: entry.action,
    branch: entry.branch,
    ...(name !== undefined && { branch_name: name }),
    ...whatRan(ended),
    state: ['ok', 'nothing', 'expired'].includes(ended.outcome ?? '') ? ended.outcome! : 'failed',
    made: ended.made ?? known?.made ?? null,
    why: ended.why ?? null,
    machine: ended.machine ?? known?.machine ?? null,
    attempts: Math.max(known?.attempts ?? 0, ended.attempts ?? 0),
    seconds: ended.seconds ?? null,
    ...(queued !== undefined && { queued_at: queued }),
    started_at: known?.started_at ?? seconds(ended.started_at) ?? null,
    finished_at: seconds(ended.finished_at) ?? null,
    ...connectorOf(known),
  }
}

function goingRow(entry: LiveEntry, run: LiveRun, known?: RunRow): RunRow {
  const queued = known?.queued_at ?? seconds(run.at)
  return {
    action: entry.action,
    branch: entry.branch,
    ...(entry.branch_name !== undefined && { branch_name: entry.branch_name }),
    ...whatRan(run),
    state: run.state === 'claimed' || run.state === 'saved' ? 'running' : run.state,
    made: run.made ?? known?.made ?? null,
    why: null,
    machine: run.machine ?? known?.machine ?? null,
    attempts: known?.attempts ?? 0,
    seconds: null,
    ...(queued !== undefined && { queued_at: queued }),
    started_at: known?.started_at ?? null,
    finished_at: null,
    ...(run.state === 'offered' && run.approval ? { approval: run.approval } : {}),
    ...connectorOf(known),
  }
}

function whatRan({ run, save, number }: EndedRun | LiveRun): Pick<RunRow, 'run' | 'save' | 'number'> {
  return {
    ...(run !== undefined && { run }),
    ...(save !== undefined && { save }),
    ...(number !== undefined && { number }),
  }
}

function connectorOf(known: RunRow | undefined): Pick<RunRow, 'by' | 'for' | 'connector'> {
  return known?.connector ? { by: known.by, for: known.for, connector: known.connector } : {}
}

function seconds(ms: number | null | undefined): number | undefined {
  return typeof ms === 'number' ? Math.floor(ms / 1000) : undefined
}

export function isGoing({ state }: RunRow): boolean {
  return state === 'waiting' || state === 'offered' || state === 'running'
}

function inOrder(a: RunRow, b: RunRow): number {
  return (
    Number(isGoing(b)) - Number(isGoing(a)) ||
    (b.queued_at ?? 0) - (a.queued_at ?? 0) ||
    (b.run ?? NO_NUMBER) - (a.run ?? NO_NUMBER) ||
    (a.action < b.action ? -1 : a.action > b.action ? 1 : 0)
  )
}
