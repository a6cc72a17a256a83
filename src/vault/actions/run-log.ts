import { plainLine } from '../../base/plain-text.ts'
import { tryLater } from '../cloud/answered-words.ts'
import { textOfAnswer } from '../cloud/ask-cloud.ts'
import { runRoute } from './run-claim.ts'
import { type CloudRefusal, unreached, vaultAnswer } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'
import { NOT_PUBLISHED, runProjectOf } from './runner-place.ts'
import { isGoing, type RunRow, runsOf } from './runs.ts'

type LogOptions = { action?: string | undefined; branch?: string | undefined }
type RunLog = { ok: true; project: string; run: RunRow; log: string }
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
  if (!Number.isInteger(number) || number < 1)
    return { ok: false, code: 'bad_request', error: 'name the run by its number: `quarn runs log 3`' }
  const all = await runsOf(host, repository)
  if (!all.ok) return all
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

function isOnBranch(row: RunRow, branch: string): boolean {
  const wanted = branch.toLowerCase()
  return [row.branch, row.branch_name].some(name => name?.toLowerCase() === wanted)
}

async function keptLog(host: RunnerHost, repository: string, run: RunRow): Promise<RunLog | NoRunLog> {
  const route = `${runRoute(run.action, run.branch)}/${run.run}/log`
  const answer = await vaultAnswer(host, repository, route, 'open')
  if (!(answer instanceof Response)) return answer
  if (answer.status === 404) {
    const error = isGoing(run)
      ? `${run.action} run ${run.run} is still going: its log is kept when its machine reports`
      : `${run.action} run ${run.run} kept no log (${run.state}${run.why ? `: ${plainLine(run.why)}` : ''})`
    return { ok: false, code: 'no_log', error, run }
  }
  if (!answer.ok)
    return { ok: false, error: `the vault answered ${answer.status} for that log${tryLater(answer.status)}`, run }
  try {
    return { ok: true, project: repository, run, log: await textOfAnswer(answer) }
  } catch (error) {
    return unreached(error)
  }
}
