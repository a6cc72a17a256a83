import { asFields } from '../../../src/base/json-of.ts'
import { approveAction } from '../actions/action-writers.ts'
import { definitionAt } from '../actions/definitions.ts'
import { setOff, tellRun } from '../actions/runs-in-turn.ts'
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, count, ok, refuse, text } from '../http/answer.ts'
import { byAccount, byRepository, projectFor, type Route } from '../http/routes.ts'
import type { Entered } from '../project-rights.ts'
import type { Account } from '../state/accounts.ts'
import { actionLines, currentRun, endedRun, keepRun, logOf, runByNumber, runsOf, waitingRun } from '../state/runs.ts'
import { answerForSecrets } from '../state/secrets.ts'
import { needsApproval, secretPlaces } from './run-approval.ts'
import { beatRun, claimRun, finishRun, type RunPlace } from './run-claims.ts'
import { isHeld, toldEnded, toldOpen, toldRow } from './run-records.ts'
import { branchNamed } from './saves.ts'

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

/** Runs an action as the newest save of the branch defines it. */
function start(cloud: Cloud, ask: Ask, { project, saves, account, access }: Entered, place: RunPlace): Answer {
  const branch = saves.branch(place.branch)!
  const found = branch.latest === undefined ? undefined : definitionAt(saves, branch.latest, place.action)
  if (!found) return refuse(404, 'no_action', `${branch.name} has no action ${place.action}`)
  if (!found.def) return refuse(400, 'bad_definition', found.problem!)
  const inputs = inputsOf(found.def.on.manual?.inputs ?? {}, ask.body.inputs)
  if ('status' in inputs) return inputs
  const current = currentRun(cloud.state, project.id, place.action, place.branch)
  const pending =
    current?.state === 'offered' ? current : waitingRun(cloud.state, project.id, place.action, place.branch)
  const hasInputs = (given: unknown) => Object.keys(given ?? {}).length > 0
  // What somebody may be looking at, to approve it, takes no inputs any more.
  const isLookedAt = pending && !access.manages && needsApproval(cloud, project, pending)
  const isFixed = hasInputs(pending?.inputs) || (isLookedAt && hasInputs(ask.body.inputs))
  if (isFixed && JSON.stringify(pending?.inputs) !== JSON.stringify(inputs.values))
    return refuse(409, 'waiting', 'a run with other inputs waits already: start this one when that has begun')
  const run = setOff(cloud, {
    ...{ project: project.id, branch: branch.id, branchName: branch.name, def: found.def },
    ...{ save: branch.latest!, saveNumber: branch.number, trigger: 'manual', account: account.id },
    inputs: inputs.values,
  })
  return ok({ run: run.number ?? null, state: run.state, action: run.action, branch: run.branch, save: run.save })
}

type Inputs = Record<string, { default?: string; required?: boolean }>

function inputsOf(known: Inputs, given: unknown): { values: Record<string, string> } | Answer {
  const asked = asFields(given)
  const stray = Object.keys(asked).find(name => !Object.hasOwn(known, name))
  if (stray !== undefined) return refuse(400, 'bad_input', `this action takes no input ${stray}`)
  const values: Record<string, string> = {}
  for (const [name, { default: usual, required }] of Object.entries(known)) {
    const value = asked[name] === undefined ? usual : String(asked[name])
    if (value === undefined && required) return refuse(400, 'missing_input', `this action needs the input ${name}`)
    if (value !== undefined) values[name] = value
  }
  return { values }
}

/** Lets others' machines carry out a run that somebody without that right set off. */
function approve(cloud: Cloud, ask: Ask, { project, saves, access, account }: Entered, place: RunPlace): Answer {
  const run = currentRun(cloud.state, project.id, place.action, place.branch)
  const save = text(ask.body.save).toLowerCase()
  if (!access.manages) return refuse(403, 'not_admin', "the team's owner and admins approve what others' machines run")
  if (run?.state !== 'offered') return refuse(409, 'nothing', 'no run of this action waits for approval')
  if (save !== '' && !run.save.startsWith(save)) {
    return refuse(409, 'moved_on', 'that save is not the one to be run any more: look at the newest')
  }
  const approved = { ...run, approved: { name: account.name, at: now(cloud) } }
  keepRun(cloud.state, approved)
  approveAction(cloud.state, saves, run, account.id)
  answerForSecrets(cloud.state, secretPlaces(project), run.def.needs.secrets, account.id)
  tellRun(cloud, approved)
  return ok({ run: run.number, save: run.save })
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
