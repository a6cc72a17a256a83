/*
 * Keeps sightings of agents by project as JSON and lists them with the latest first.
 */
import type { CloudState } from './cloud-state.ts'

/** When an agent was last heard of in a project, and by what. */
type SeenAgent = { name: string; at: number; client?: string; model?: string; what?: string }

export function noteSeen(state: CloudState, project: string, seen: SeenAgent): void {
  // A sighting without a name is dropped silently.
  if (seen.name === '') return
  state
    .prepare('INSERT OR REPLACE INTO seen (project, name, seen) VALUES (?, ?, ?)')
    .run(project, seen.name, JSON.stringify(seen))
}

export function seenAgents(state: CloudState, project: string): SeenAgent[] {
  const rows = state.prepare('SELECT seen FROM seen WHERE project = ?').pluck().all(project) as string[]
  // The time lies inside the JSON, so sorting happens here after parsing and not in the query.
  return rows.map(row => JSON.parse(row) as SeenAgent).sort((a, b) => b.at - a.at)
}
