import { asFields } from '../../../src/base/json-of.ts'
import { SLASHES_AT_END } from '../../../src/base/texts.ts'
import { ACTION_KINDS, type ActionDefinition, type ActionTriggers } from '../../../src/vault/rules/action-types.ts'
import { nextCron } from '../../../src/vault/rules/cron.ts'
import { compileGlob, globMatches } from '../../../src/vault/rules/never-share-rules.ts'
import { type Cloud, now } from '../cloud-context.ts'
import type { CloudState } from '../cloud-state.ts'
import { type Answer, type Ask, ok, refuse } from '../http/answer.ts'
import type { Entered } from '../scoped-tokens.ts'
import type { BranchMove, VaultChange, VaultRepository } from '../vault-types.ts'
import { definitionAt, definitionsAt, noteActionWriter } from './definitions.ts'
import { needsApproval } from './run-approval.ts'
import {
  type ChangedFile,
  currentRun,
  keepRun,
  keepUp,
  openRuns,
  type Run,
  type RunPlace,
  setOff,
  tellRun,
  waitingRun,
} from './runs.ts'

const LINE_MOST = 1000

/** Sets off what a branch's new save calls for, by that save's own definitions. */
export function runActionsAfter(cloud: Cloud, move: BranchMove): void {
  const saves = cloud.vault.repository(move.repository)
  if (!saves) return
  const maker = runThatMade(cloud, move)
  if (maker) tellRun(cloud, keptAs(cloud, { ...maker, state: 'saved' }))
  noteMover(cloud, move, maker?.account ?? move.account)
  noteActionWriter(cloud.state, saves, move)
  const defs = definitionsAt(saves, move.head)
  if (move.branchName === 'main') {
    // What is due this second is not put off by the new save.
    startScheduled(cloud)
    keepSchedules(cloud.state, move.repository, schedulesOf(cloud, defs, move.account))
  }
  const files = defs.length > 0 ? changedFiles(saves.changes(move.before ?? partedFrom(saves, move), move.head)) : []
  const chain = maker ? [...maker.chain, maker.action] : []
  for (const def of defs) {
    const changed = maker ? followedFiles(def, maker, chain, files) : matchedFiles(def.on.push, move.branchName, files)
    if (!changed) continue
    setOff(cloud, {
      ...{ project: move.repository, branch: move.branch, branchName: move.branchName },
      ...{ def, save: move.head, saveNumber: move.number, changed, chain },
      trigger: maker ? 'action' : 'push',
      account: maker?.account ?? move.account,
      ...(maker && { hands: [...maker.hands, move.account] }),
    })
  }
  keepUp(cloud, move)
}

/**
 * Where a new branch leaves what its parent branch has here. It may begin at a save that the parent did not take, such as
 * one that required actions have yet to pass.
 */
function partedFrom(saves: VaultRepository, { branch, head }: BranchMove): string | undefined {
  const start = saves.branch(branch)?.start
  const parent = start && saves.branch(start.branch)?.latest
  const parted = parent && saves.history({ save: head }, LINE_MOST).find(({ id }) => saves.holds(parent, id))
  return parted ? parted.id : start?.save
}

function noteMover(cloud: Cloud, { repository, branch }: BranchMove, movedBy: string): void {
  for (const run of openRuns(cloud.state)) {
    if (run.project === repository && run.branch === branch) keepRun(cloud.state, { ...run, movedBy })
  }
}

/** An action's own save sets off only those that follow it, and nothing that led to it: else it would go on for ever. */
function followedFiles(
  def: ActionDefinition,
  maker: Run,
  chain: string[],
  files: ChangedFile[],
): ChangedFile[] | undefined {
  return def.on.action?.includes(maker.action) && !chain.includes(def.id) ? files : undefined
}

/** The files of a push that an action asks for; undefined when it is not for this push. */
export function matchedFiles(
  push: ActionTriggers['push'],
  branch: string,
  files: ChangedFile[],
): ChangedFile[] | undefined {
  if (!push || (push.branches.length > 0 && !push.branches.includes(branch))) return undefined
  const patterns = push.paths.flatMap(path => {
    // A folder stands for all that is in it.
    const plain = path.replace(/^\.\//, '').replace(SLASHES_AT_END, '')
    return [compileGlob(plain), compileGlob(`${plain}/**`)]
  })
  const found = files.filter(({ path, kind }) => {
    return push.kinds.includes(kind) && (patterns.length === 0 || patterns.some(glob => globMatches(glob, path)))
  })
  // A save that changes no file, as a merge may be, is still one for an action that takes every save.
  const takesAll = patterns.length === 0 && push.kinds.length === ACTION_KINDS.length
  return found.length > 0 || takesAll ? found : undefined
}

export function changedFiles(changes: VaultChange[]): ChangedFile[] {
  return changes.flatMap(({ action, path, from }): ChangedFile[] => {
    if (action === 'move') return [...(from ? [{ path: from, kind: 'deleted' as const }] : []), { path, kind: 'added' }]
    return [{ path, kind: action === 'add' ? 'added' : action === 'delete' ? 'deleted' : 'changed' }]
  })
}

function runThatMade(cloud: Cloud, { repository, branch, head }: BranchMove): Run | undefined {
  return openRuns(cloud.state).find(
    run => run.project === repository && run.branch === branch && run.state === 'claimed' && run.made === head,
  )
}

function keptAs(cloud: Cloud, run: Run): Run {
  keepRun(cloud.state, run)
  return run
}

function schedulesOf(cloud: Cloud, defs: ActionDefinition[], account: string): Schedule[] {
  return defs.flatMap(({ id, on }) => {
    const due = nextCron(on.schedule ?? [], now(cloud))
    return due === null ? [] : [{ action: id, account, due }]
  })
}

/** Runs an action as the newest save of the branch defines it. */
export function start(cloud: Cloud, ask: Ask, { project, saves, account, access }: Entered, place: RunPlace): Answer {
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

/** Starts what is due by the clock, for main as it is now. */
export function startScheduled(cloud: Cloud): void {
  for (const due of dueSchedules(cloud.state, now(cloud))) {
    cloud.state.transaction(() => startDue(cloud, due)).immediate()
  }
}

function startDue(cloud: Cloud, { project, action, account }: Schedule & { project: string }): void {
  const saves = cloud.vault.repository(project)
  const main = saves?.branch('main')
  const defs = main?.latest === undefined ? [] : definitionsAt(saves!, main.latest)
  keepSchedules(cloud.state, project, schedulesOf(cloud, defs, account))
  const def = defs.find(({ id, on }) => id === action && on.schedule !== undefined)
  if (!def || !main) return
  setOff(cloud, {
    ...{ project, branch: main.id, branchName: main.name, def, save: main.latest!, saveNumber: main.number },
    trigger: 'schedule',
    account,
  })
}

/** When an action of a project comes due, and for whom it then runs. */
type Schedule = { action: string; account: string; due: number }

/** A project's schedules, in place of those it had. */
function keepSchedules(state: CloudState, project: string, schedules: Schedule[]): void {
  state.prepare('DELETE FROM schedules WHERE project = ?').run(project)
  const put = state.prepare('INSERT INTO schedules (project, action, account, due) VALUES (?, ?, ?, ?)')
  for (const { action, account, due } of schedules) put.run(project, action, account, due)
}

/** What has come due in projects that are still there. */
function dueSchedules(state: CloudState, now: number): (Schedule & { project: string })[] {
  const rows = state.prepare(
    `SELECT schedules.* FROM schedules JOIN projects ON projects.id = project
     WHERE due <= ? AND deleted_at IS NULL AND taken_down IS NULL ORDER BY due`,
  )
  return rows.all(now) as (Schedule & { project: string })[]
}
