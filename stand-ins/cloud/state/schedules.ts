import type { CloudState } from './cloud-state.ts'

/** When an action of a project comes due, and for whom it then runs. */
export type Schedule = { action: string; account: string; due: number }

/** A project's schedules, in place of those it had. */
export function keepSchedules(state: CloudState, project: string, schedules: Schedule[]): void {
  state.prepare('DELETE FROM schedules WHERE project = ?').run(project)
  const put = state.prepare('INSERT INTO schedules (project, action, account, due) VALUES (?, ?, ?, ?)')
  for (const { action, account, due } of schedules) put.run(project, action, account, due)
}

/** What has come due in projects that are still there. */
export function dueSchedules(state: CloudState, now: number): (Schedule & { project: string })[] {
  const rows = state.prepare(
    `SELECT schedules.* FROM schedules JOIN projects ON projects.id = project
     WHERE due <= ? AND deleted_at IS NULL AND taken_down IS NULL ORDER BY due`,
  )
  return rows.all(now) as (Schedule & { project: string })[]
}
