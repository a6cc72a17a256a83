import { type Account, accountById } from '../accounts.ts'
import { branchNamed } from '../branches.ts'
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, count, ok, refuse } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import { type Access, type Project, projectFor } from '../projects.ts'
import { byRepository, type Entered } from '../scoped-tokens.ts'
import { approve, needsApproval, secretPlaces, setOffBy, waitsForApproval } from './run-approval.ts'
import { beatRun, claimRun, finishRun } from './run-claims.ts'
import {
  actionLines,
  currentRun,
  endedRun,
  logOf,
  type Run,
  type RunPlace,
  runByNumber,
  runsOf,
  waitingRun,
} from './runs.ts'
import { secretHands } from './secrets.ts'
import { start } from './triggers.ts'

/** A log has 3.5 million characters at most, some of which JSON writes as six. */
const REPORT_MOST = 24 * 1024 * 1024

export const runs: Route[] = [
  byAccount('api', 'GET', '/api/runs', listHistory),
  byRepository('GET', '/runs', listLive),
  byRepository('GET', '/runs/saves', listOfSaves),
  byPlace('start', start),
  byPlace('approve', approve),
  byPlace('claim', claimRun),
  byPlace('beat', beatRun),
  byPlace('finish', finishRun, REPORT_MOST),
  byRepository('GET', '/runs/:action/:branch/:number/log', readLog),
]

const PAGE = 100
const HISTORY = 500
const SAVES_MOST = 100

/** A change of the runs of one action on one branch, which is named by its id, its name or as the default. */
function byPlace(
  verb: string,
  answer: (cloud: Cloud, ask: Ask, entered: Entered, place: RunPlace) => Answer,
  bodyMost?: number,
): Route {
  return byRepository(
    'POST',
    `/runs/:action/:branch/${verb}`,
    (cloud, ask, entered) => {
      const { saves, access } = entered
      const { action = '', branch: named = '' } = ask.params
      if (access.role !== 'write') return refuse(403, 'no_write', 'you can read this project but not run its actions')
      const branch = branchNamed(saves, named === 'default' ? null : named)
      if (!branch) return refuse(404, 'no_branch', `this project has no branch ${named}`)
      return cloud.state.transaction(() => answer(cloud, ask, entered, { action, branch: branch.id })).immediate()
    },
    bodyMost,
  )
}

/** What is under way: an entry for each action and branch. */
function listLive(cloud: Cloud, ask: Ask, { project, access }: Entered): Answer {
  const found = actionLines(
    cloud.state,
    project.id,
    count(ask.query.get('after'), 0, 0, Number.MAX_SAFE_INTEGER),
    PAGE + 1,
  )
  const page = found.slice(0, PAGE)
  const entries = page.map(({ action, branch }) => {
    const current = currentRun(cloud.state, project.id, action, branch)
    const waiting = waitingRun(cloud.state, project.id, action, branch)
    const ended = endedRun(cloud.state, project.id, action, branch)
    return {
      ...{ action, branch, branch_name: (current ?? waiting ?? ended)!.branchName },
      ...(current && { current: toldOpen(cloud, project, access, current) }),
      ...(waiting && { waiting: toldOpen(cloud, project, access, waiting) }),
      ...(ended && { ended: toldEnded(ended) }),
    }
  })
  return ok({ runs: entries, ...(found.length > PAGE && { next: String(page.at(-1)!.place) }) })
}

function listHistory(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.query.get('project'))
  if (!found.ok) return found.answer
  const rows = runsOf(cloud.state, found.project.id, HISTORY).filter(run => run.number !== undefined)
  return ok({ runs: rows.map(toldRow), behind: 'a moment' })
}

/** The runs that were for a save, or that made it. */
function listOfSaves(cloud: Cloud, ask: Ask, { project }: Entered): Answer {
  const asked = (ask.query.get('s') ?? '').toLowerCase().split(',').slice(0, SAVES_MOST)
  const all = runsOf(cloud.state, project.id, HISTORY)
  const of = (save: string) => all.filter(run => run.save === save || run.made === save).map(toldRow)
  return ok({ saves: Object.fromEntries(asked.map(save => [save, of(save)]).filter(([, runs]) => runs!.length > 0)) })
}

/** Programs print much of the machine that they run on: that is not for whoever opens a public link. */
function readLog(cloud: Cloud, ask: Ask, { project, access }: Entered): Answer {
  if (access.role === null) return refuse(403, 'no_access', "only people of this project read its runs' logs")
  const run = runByNumber(cloud.state, project.id, count(ask.params.number ?? null, 0, 0, Number.MAX_SAFE_INTEGER))
  const isNamed = run !== undefined && run.action === ask.params.action && isHeld(run, ask.params.branch!)
  const log = isNamed ? logOf(cloud.state, run) : undefined
  if (log === undefined) return refuse(404, 'no_log', 'no log of this run is kept')
  return { status: 200, headers: { 'content-type': 'text/plain; charset=utf-8' }, bytes: log }
}

function isHeld(run: Run, branch: string): boolean {
  return branch === run.branch || branch === run.branchName || (branch === 'default' && run.branchName === 'main')
}

/** A run that waits, is offered or is under way. Only the project's people learn who gives it what to do. */
function toldOpen(cloud: Cloud, project: Project, { role }: Access, run: Run): Record<string, unknown> {
  const { number, state, approved } = run
  const approval = {
    needed: waitsForApproval(cloud, project, run),
    set_off_by: accountById(cloud.state, setOffBy(cloud, project, run))?.name ?? null,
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

function toldEnded(run: Run): Record<string, unknown> {
  return {
    ...{ run: run.number, outcome: run.outcome, save: run.save, number: run.saveNumber, made: run.made ?? null },
    ...{ why: run.why ?? null, machine: run.lease?.name ?? null, attempts: run.attempts, seconds: run.seconds ?? null },
    ...{ queued_at: run.queuedAt, started_at: run.startedAt ?? null, finished_at: run.finishedAt ?? null },
  }
}

/** A run in the project's history, its times in whole seconds. */
function toldRow(run: Run): Record<string, unknown> {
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
