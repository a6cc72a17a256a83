/*
 * Keeps cleanup jobs as rows with their paths and report as JSON text: a job starts without a
 * report, is found by its id, and gets the report at its end.
 */
import { type CloudState, newId } from './cloud-state.ts'

/** A job that erases `paths` from every save, or with none of them only looks for what no save needs. */
export type Cleanup = { id: string; project: string; paths: string[]; report: Record<string, unknown> | null }

export function startCleanup(state: CloudState, project: string, paths: string[]): string {
  const id = newId()
  state.prepare('INSERT INTO cleanups (id, project, paths) VALUES (?, ?, ?)').run(id, project, JSON.stringify(paths))
  return id
}

export function cleanupById(state: CloudState, id: string): Cleanup | undefined {
  // An unknown id gives undefined, while a known job that has no report yet gives a `report` of
  // null.
  const row = state.prepare('SELECT * FROM cleanups WHERE id = ?').get(id) as Record<string, string> | undefined
  if (!row) return undefined
  return {
    id,
    project: row.project!,
    paths: JSON.parse(row.paths!) as string[],
    report: row.report ? (JSON.parse(row.report) as Record<string, unknown>) : null,
  }
}

export function finishCleanup(state: CloudState, id: string, report: Record<string, unknown>): void {
  // A second call replaces the report, and an unknown id changes nothing.
  state.prepare('UPDATE cleanups SET report = ? WHERE id = ?').run(JSON.stringify(report), id)
}
