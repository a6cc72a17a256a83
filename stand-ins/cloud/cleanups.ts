import type { Cloud } from './cloud-context.ts'
import { type CloudState, newId } from './cloud-state.ts'
import { type Answer, type Ask, ok, refuse, texts } from './http/answer.ts'
import type { Route } from './http/routes.ts'
import { byRepository, type Entered } from './scoped-tokens.ts'

/** Thousands of paths may be erased at once. */
const PATHS_MOST = 16 * 1024 * 1024

/** Erasing files from every save, and collecting what no save needs: both are jobs that the asker polls. */
export const cleanups: Route[] = [
  byRepository('POST', '/obliterate', obliterate, PATHS_MOST),
  byRepository('POST', '/tidy', tidy),
  byRepository('GET', '/tidy/:run', readCleanup),
]

function obliterate(cloud: Cloud, ask: Ask, { project, access }: Entered): Answer {
  if (!access.manages)
    return refuse(403, 'needs_manage', "only the team's owner and admins erase files from the history")
  const paths = texts(ask.body.paths).filter(path => path !== '')
  if (paths.length === 0) return refuse(400, 'bad_request', 'which file?')
  return ok({ run: startCleanup(cloud.state, project.id, paths) })
}

function tidy(cloud: Cloud, _ask: Ask, { project, access }: Entered): Answer {
  if (access.role !== 'write') return refuse(403, 'no_write', 'you can read this project but not tidy it')
  return ok({ run: startCleanup(cloud.state, project.id, []) })
}

/** The work is done when it is first asked about, so that a job outlives the cloud's end. */
function readCleanup(cloud: Cloud, ask: Ask, { project, saves }: Entered): Answer {
  const job = cleanupById(cloud.state, ask.params.run!)
  if (job?.project !== project.id) return refuse(404, 'not_found', 'no such run')
  if (job.report === null) finishCleanup(cloud.state, job.id, reportOf(job))
  return ok({ status: 'complete', report: cleanupById(cloud.state, job.id)!.report })

  function reportOf({ paths }: Cleanup): Record<string, unknown> {
    const { found, stayed } = paths.length === 0 ? { found: [], stayed: [] } : saves.obliterate(paths)
    return {
      found,
      revived: stayed.length,
      stayedFiles: stayed,
      stayedSaves: [],
      purged: true,
      noPurger: false,
      inOtherProjects: 0,
      lentCount: 0,
      dying: found.length,
      rewritten: 0,
      deleted: [],
    }
  }
}

/** A job that erases `paths` from every save, or with none of them only looks for what no save needs. */
type Cleanup = { id: string; project: string; paths: string[]; report: Record<string, unknown> | null }

function startCleanup(state: CloudState, project: string, paths: string[]): string {
  const id = newId()
  state.prepare('INSERT INTO cleanups (id, project, paths) VALUES (?, ?, ?)').run(id, project, JSON.stringify(paths))
  return id
}

function cleanupById(state: CloudState, id: string): Cleanup | undefined {
  const row = state.prepare('SELECT * FROM cleanups WHERE id = ?').get(id) as Record<string, string> | undefined
  if (!row) return undefined
  return {
    id,
    project: row.project!,
    paths: JSON.parse(row.paths!) as string[],
    report: row.report ? (JSON.parse(row.report) as Record<string, unknown>) : null,
  }
}

function finishCleanup(state: CloudState, id: string, report: Record<string, unknown>): void {
  state.prepare('UPDATE cleanups SET report = ? WHERE id = ?').run(JSON.stringify(report), id)
}
