/*
 * Builds one list of a project's action runs from two sources and finds a run's log with its help.
 * `runsOf` asks the account for the history and the vault, page by page, for what is in flight;
 * `laidTogether` merges the two by action, branch and run number. `runLogOf` searches that merged
 * list, so it can only name runs that one of the sources told of, and then fetches the log from
 * the vault. The last two functions work from a folder instead and ask the vault directly, without
 * the list.
 */
import { isHash, isId } from '../../base/ids.ts'
import { asFields, recordsWith, words } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { textOfAnswer, tryLater } from '../cloud/ask-cloud.ts'
import { fieldsAnswered, projectFetch, threadError } from '../cloud/team-requests.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { isActionId } from '../rules/action-types.ts'
import { runRoute } from './run-claim.ts'
import { askAccount, askVault, type CloudAnswer, type CloudRefusal, unreached, vaultAnswer } from './runner-cloud.ts'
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
  /**
   * A row without it counts as queued at 0 and so sorts behind the others of its group.
   */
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

/**
 * `ok` is true as soon as one source answered; `history_error` or `live_error` then says which
 * half is incomplete.
 */
type Runs = {
  ok: true
  project: string
  runs: RunRow[]
  behind: string
  history_error?: string
  live_error?: string
}

/**
 * The refusal is spread into a new object, so a caller that changes its answer does not change the
 * shared constant.
 */
export async function projectRunsAll(project: string): Promise<Runs | CloudRefusal> {
  const repository = runProjectOf(project)
  return repository ? runsOf(runnerHost(), repository) : { ...NOT_PUBLISHED }
}

/** One that somebody else set off, with what its steps are given. */
type WaitingRun = { row: RunRow; inputs: Record<string, unknown>; secrets: unknown }

/** The runs of an action that wait until somebody lets them go on, on one branch or on all. */
export async function waitingRuns(
  project: string,
  action: string,
  branch?: string,
): Promise<{ ok: true; project: string; waiting: WaitingRun[] } | CloudRefusal> {
  const all = await projectRunsAll(project)
  if (!all.ok) return all
  // An offered run without an approval is open to be claimed and is not listed here. The branch is
  // compared by its exact name, unlike in `isOnBranch`, which also takes an id and ignores case.
  const rows = all.runs.filter(
    row => row.action === action && row.state === 'offered' && row.approval && (!branch || row.branch_name === branch),
  )
  const waiting = rows.map(row => {
    const { inputs, secrets } = asFields(row.approval)
    return { row, inputs: asFields(inputs), secrets }
  })
  return { ok: true, project: all.project, waiting }
}

/** What a yes to a waiting run is for: meanwhile somebody can have set off another one. */
export const seenOf = ({ row, inputs, secrets }: WaitingRun) => [row.run, row.save, inputs, secrets]

/** A project's runs, those on their way first: the account's history with what the vault has in flight laid over it. */
export async function runsOf(host: RunnerHost, repository: string): Promise<Runs | CloudRefusal> {
  // The two questions do not depend on each other and go out together. Failures are expected as
  // answers with `ok: false`; a rejection from either would end the whole call.
  const [live, history] = await Promise.all([
    projectRuns(host, repository),
    askAccount(host, `/api/runs?project=${repository}`),
  ])
  // Only when both fail is there nothing to show. The vault's error and code come first, and the
  // account's fill in where it gave none.
  if (!live.ok && !history.ok) {
    const code = live.code ?? history.code
    return { ok: false, error: live.error || history.error, ...(code !== undefined && { code }) }
  }
  // `live.runs` can be filled although `live.ok` is false, when a later page failed; those rows
  // are still laid over the history, with `live_error` beside them.
  return {
    ok: true,
    project: repository,
    runs: laidTogether(recordsWith<RunRow>(history.runs, 'action', 'branch'), live.runs ?? []),
    behind: words(history.behind) ?? RUNS_BEHIND,
    ...(!history.ok && { history_error: history.error || 'the history could not be read' }),
    ...(!live.ok && { live_error: live.error || 'what is in flight could not be asked' }),
  }
}

/**
 * Merges in a fixed order for each live entry: outdated rows are closed, then the ended run is
 * written, then the current and waiting ones, so a later step overrides an earlier one for the
 * same key. With 7 running in the history and 8 current in the vault, 7 becomes "ended" and 8 is
 * added as running. History rows are replaced by copies, never changed in place.
 */
export function laidTogether(history: readonly RunRow[], live: readonly LiveEntry[]): RunRow[] {
  const rows = new Map(history.map(row => [keyOf(row), row]))
  for (const entry of live) {
    // The history lags, so a run it still shows as going may be over. Only the entry's own action
    // and branch are touched, and without a current run all their offered or running rows are
    // closed. Setting a key that the map already has adds nothing to the iteration.
    for (const [key, row] of rows) {
      const passed = row.action === entry.action && row.branch === entry.branch && row.run !== entry.current?.run
      if (passed && (row.state === 'offered' || row.state === 'running')) rows.set(key, { ...row, state: 'ended' })
    }
    // Without a number the ended run would get the key of the waiting one, so it is left out.
    if (Number.isInteger(entry.ended?.run)) {
      const key = keyOf({ ...entry, run: entry.ended!.run! })
      // An end that the history already knows, such as "ok", stays; "ended" is only the
      // placeholder from the loop above and gives way to the real outcome.
      const known = rows.get(key)
      if (!known || ['offered', 'running', 'ended'].includes(known.state))
        rows.set(key, endedRow(entry, entry.ended!, known))
    }
    // Unlike an ended run, these replace whatever row has their key; the old row only fills in
    // what the vault does not tell.
    for (const run of [entry.current, entry.waiting]) {
      if (!run) continue
      const key = keyOf({ ...entry, run: run.run })
      rows.set(key, goingRow(entry, run, rows.get(key)))
    }
  }
  return [...rows.values()].sort(inOrder)
}

/**
 * The JSON form keeps the parts apart, so no mix of action and branch names can run together into
 * another's key. Runs without a number share the key "waiting", which leaves room for one such run
 * per action and branch.
 */
function keyOf({ action, branch, run }: { action: string; branch: string; run?: number | undefined }): string {
  return JSON.stringify([action, branch, run ?? 'waiting'])
}

/**
 * Prefers the vault for what the end decided, such as the reason and the finish, and the history
 * for what was fixed earlier, such as when the run was queued and started. Attempts take the
 * larger count, because either source may be behind. An outcome other than "ok", "nothing" or
 * "expired", such as "stale", or none at all, becomes "failed".
 */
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

/**
 * The vault's "claimed" and "saved" both become "running"; other states pass through as they are.
 * A live run carries no attempts or start time, so those come from the history, or are 0 and null.
 * An approval is kept only while the run is offered, which is what `waitingRuns` relies on.
 */
function goingRow(entry: LiveEntry, run: LiveRun, known?: RunRow): RunRow {
  // A queue time from the history is kept; otherwise the vault's `at` is used, so 200,900 ms
  // becomes 200 s.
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

/**
 * Leaves out absent keys instead of setting them to undefined, so that a spread never overwrites a
 * value with undefined.
 */
function whatRan({ run, save, number }: EndedRun | LiveRun): Pick<RunRow, 'run' | 'save' | 'number'> {
  return {
    ...(run !== undefined && { run }),
    ...(save !== undefined && { save }),
    ...(number !== undefined && { number }),
  }
}

/**
 * Live entries have no connector fields, so these would be lost in the merge if they were not
 * carried over from the history row.
 */
function connectorOf(known: RunRow | undefined): Pick<RunRow, 'by' | 'for' | 'connector'> {
  return known?.connector ? { by: known.by, for: known.for, connector: known.connector } : {}
}

/**
 * Gives undefined for null as well, so callers can fall back with `??`; a time of 0 stays 0.
 */
function seconds(ms: number | null | undefined): number | undefined {
  return typeof ms === 'number' ? Math.floor(ms / 1000) : undefined
}

export function isGoing({ state }: RunRow): boolean {
  return state === 'waiting' || state === 'offered' || state === 'running'
}

/**
 * Going runs come first, then the latest queued, then the highest number. Queue times are whole
 * seconds, so ties happen: of a waiting run without a number and run 8 from the same second, the
 * waiting one leads through `NO_NUMBER`. The action's name settles what is left.
 */
function inOrder(a: RunRow, b: RunRow): number {
  return (
    Number(isGoing(b)) - Number(isGoing(a)) ||
    (b.queued_at ?? 0) - (a.queued_at ?? 0) ||
    (b.run ?? NO_NUMBER) - (a.run ?? NO_NUMBER) ||
    (a.action < b.action ? -1 : a.action > b.action ? 1 : 0)
  )
}

/**
 * A bound on the paging, so that a vault that keeps naming a next page cannot hold the loop
 * forever.
 */
const MOST_PAGES = 100

/** What the vault has in flight for one action on one branch. Times are in ms. */
type LiveEntry = {
  action: string
  branch: string
  branch_name?: string
  /**
   * Its number also decides which older rows of this action and branch count as over.
   */
  current?: LiveRun
  /** The run that waits behind the current one; it may have no number yet. */
  waiting?: LiveRun
  ended?: EndedRun
}

type LiveRun = {
  run?: number
  state: string
  save?: string
  number?: number
  made?: string | null
  machine?: string | null
  at?: number
  approval?: unknown
}

type EndedRun = {
  run?: number
  outcome?: string
  save?: string
  number?: number
  made?: string | null
  why?: string | null
  machine?: string | null
  attempts?: number
  /**
   * A length, copied unchanged into the row, unlike the times below, which are divided down from
   * ms.
   */
  seconds?: number | null
  queued_at?: number
  started_at?: number
  finished_at?: number
}

/** Also after a failure `runs` has what was read until then. */
type LiveRuns = CloudAnswer & { runs?: LiveEntry[] }

/** A repository's live runs, from every page. */
export async function projectRuns(host: RunnerHost, repository: string): Promise<LiveRuns> {
  const runs: LiveEntry[] = []
  let next: string | undefined
  for (let page = 1; page <= MOST_PAGES; page++) {
    const answer = await askVault(host, repository, next === undefined ? '/runs' : `/runs?after=${next}`)
    // A failure on page 1 is returned as it came, without `runs`; from page 2 on the earlier pages
    // go with it, so `runsOf` can still show them.
    if (!answer.ok) return page === 1 ? (answer as LiveRuns) : { ...answer, runs }
    runs.push(...recordsWith<LiveEntry>(answer.runs, 'action', 'branch'))
    next = words(answer.next)
    // No further page is named, so the list is complete, and `next` is set to null over whatever
    // the last answer had.
    if (next === undefined) return { ...answer, runs, next: null }
  }
  return { ok: true, runs }
}

export function runsOfProject(repository: string): Promise<LiveRuns> {
  return projectRuns(runnerHost(), repository)
}

type LogOptions = { action?: string | undefined; branch?: string | undefined }
type RunLog = { ok: true; project: string; run: RunRow; log: string }
/**
 * `run` comes with a failure after one run was found, `runs` with the candidates when the number
 * fits several.
 */
type NoRunLog = CloudRefusal & { run?: RunRow; runs?: RunRow[] }

export async function projectRunLog(project: string, run: number, options?: LogOptions): Promise<RunLog | NoRunLog> {
  const repository = runProjectOf(project)
  return repository ? runLogOf(runnerHost(), repository, run, options) : { ...NOT_PUBLISHED }
}

/** What a run's steps printed. Runs are numbered by action and branch, so a number alone may name several. */
export async function runLogOf(
  host: RunnerHost,
  repository: string,
  number: number,
  { action, branch }: LogOptions = {},
): Promise<RunLog | NoRunLog> {
  // Checked before anything is asked, so 0 or 2.5 costs no request.
  if (!Number.isInteger(number) || number < 1)
    return { ok: false, code: 'bad_request', error: 'name the run by its number: `quarn runs log 3`' }
  const all = await runsOf(host, repository)
  if (!all.ok) return all
  // Build run 3 and test run 3 can both exist, so the number is narrowed by action and branch
  // where they are given.
  const found = all.runs.filter(
    row => row.run === number && (!action || row.action === action) && (!branch || isOnBranch(row, branch)),
  )
  const run = found[0]
  if (!run) {
    const narrowed = `${action ? ` of ${action}` : ''}${branch ? ` on ${branch}` : ''}`
    return {
      ok: false,
      code: 'not_found',
      error: `no run ${number}${narrowed} in this project's runs (\`quarn runs\` lists them; a run shows there once it is offered)`,
    }
  }
  if (found.length > 1) {
    const rows = found.map(row => `${row.action} on ${row.branch_name ?? row.branch}`).join(', or ')
    const error = `run ${number} is ${rows}: say which, by its action or its branch`
    return { ok: false, code: 'ambiguous', error, runs: found }
  }
  return keptLog(host, repository, run)
}

/**
 * Takes the branch's id or its name in any case, so "Main" finds `main`; a row without a name can
 * still match by its id.
 */
function isOnBranch(row: RunRow, branch: string): boolean {
  const wanted = branch.toLowerCase()
  return [row.branch, row.branch_name].some(name => name?.toLowerCase() === wanted)
}

async function keptLog(host: RunnerHost, repository: string, run: RunRow): Promise<RunLog | NoRunLog> {
  const route = `${runRoute(run.action, run.branch)}/${run.run}/log`
  const answer = await vaultAnswer(host, repository, route, 'open')
  // Anything but a `Response` is already a refusal and goes back as it is.
  if (!(answer instanceof Response)) return answer
  // A 404 means different things by the state in the list: a going run has no log yet, while a
  // finished one kept none.
  if (answer.status === 404) {
    const error = isGoing(run)
      ? `${run.action} run ${run.run} is still going: its log is kept when its machine reports`
      : `${run.action} run ${run.run} kept no log (${run.state}${run.why ? `: ${plainLine(run.why)}` : ''})`
    return { ok: false, code: 'no_log', error, run }
  }
  if (!answer.ok)
    return { ok: false, error: `the vault answered ${answer.status} for that log${tryLater(answer.status)}`, run }
  // The body is read only here, and the connection can still break after a good status, so reading
  // needs its own catch.
  try {
    return { ok: true, project: repository, run, log: await textOfAnswer(answer) }
  } catch (error) {
    return unreached(error)
  }
}

const SAVES_MOST = 100

/** The action runs of some saves, by save, as the vault tells them. */
export async function projectSaveRuns(
  folder: string,
  signatures: string[],
): Promise<{ ok: true; saves: Record<string, unknown> } | Refused> {
  const project = tagsRoot(folder, 'runs live on a hosted project: push it first (`quarn push`)')
  if (!project.ok) return project
  const asked = signatures.map(signature => String(signature).toLowerCase()).filter(isHash)
  // Duplicates go before the cut, so 150 signatures with 60 distinct ones are all covered.
  const distinct = [...new Set(asked)].slice(0, SAVES_MOST)
  // With no usable signature the answer is empty but good, and the vault is not asked.
  if (distinct.length === 0) return { ok: true, saves: {} }
  const query = new URLSearchParams({ s: distinct.join(',') })
  const read = await fieldsAnswered(projectFetch(project.id, { route: 'runs/saves', query }))
  return read.ok ? { ok: true, saves: asFields(read.said.saves) } : read
}

/** The log of one action run. */
export async function projectSaveRunLog(
  folder: string,
  action: string,
  branch: string,
  number: number,
): Promise<{ ok: true; log: string } | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  // The log route is built from these three, so they are checked here, before the request.
  const isRun = isActionId(action) && isId(branch) && Number.isSafeInteger(number) && number >= 1
  if (!isRun) return refused("a run's log is named by its action, its branch's id and its number")
  // A request that throws becomes a refusal, so callers need to handle only the returned value.
  try {
    const answer = await projectFetch(project.id, { route: `runs/${action}/${branch}/${number}/log` })
    return answer.status === 200 ? { ok: true, log: answer.text } : refused(threadError(answer))
  } catch (error) {
    return refused((error as Error).message)
  }
}
