import { recordsWith, words } from '../../base/json-of.ts'
import { askVault, type CloudAnswer } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'

const MOST_PAGES = 100

/** What the vault has in flight for one action on one branch. Times are in ms. */
export type LiveEntry = {
  action: string
  branch: string
  branch_name?: string
  current?: LiveRun
  /** The run that waits behind the current one; it may have no number yet. */
  waiting?: LiveRun
  ended?: EndedRun
}

export type LiveRun = {
  run?: number
  state: string
  save?: string
  number?: number
  made?: string | null
  machine?: string | null
  at?: number
  approval?: unknown
}

export type EndedRun = {
  run?: number
  outcome?: string
  save?: string
  number?: number
  made?: string | null
  why?: string | null
  machine?: string | null
  attempts?: number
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
    if (!answer.ok) return page === 1 ? (answer as LiveRuns) : { ...answer, runs }
    runs.push(...recordsWith<LiveEntry>(answer.runs, 'action', 'branch'))
    next = words(answer.next)
    if (next === undefined) return { ...answer, runs, next: null }
  }
  return { ok: true, runs }
}

export function runsOfProject(repository: string): Promise<LiveRuns> {
  return projectRuns(runnerHost(), repository)
}
