import { recordsWith } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import type { Refused } from '../../base/refused.ts'
import { agentStable, sameAgent } from '../../install/agent-names.ts'
import { fieldsAnswered, projectFetch } from '../cloud/team-requests.ts'
import type { SaveRow } from '../engine/history-records.ts'
import { getHistoryWindowQuiet } from '../history/history.ts'
import { tagsRoot } from '../projects/hosted-project.ts'

/** How many of the newest saves are searched for agents'. */
export const SEEN_WINDOW = 2000

/** When an agent last did something in a project, and what. */
export type LastSeen = { name: string; at: number; client?: string; model?: string; what?: string }

/** The agents last seen in a project, newest first; with a name, only that one. */
export async function projectSeen(folder: string, name?: string): Promise<{ ok: true; seen: LastSeen[] } | Refused> {
  const project = tagsRoot(folder, 'last seen lives on a hosted project: push it first (`quarn push`)')
  if (!project.ok) return project
  const query = new URLSearchParams(name ? { name } : {})
  const read = await fieldsAnswered(projectFetch(project.id, { route: 'seen', query }))
  if (!read.ok) return read
  const told = plainDeep(recordsWith<LastSeen>(read.said.seen, 'name'))
  const agents = new Map(told.map(one => [agentStable(one.name), one]))
  for (const save of await agentSaves(project.root)) if (!name || sameAgent(save.agentName, name)) note(agents, save)
  return { ok: true, seen: [...agents.values()].sort((a, b) => b.at - a.at) }
}

type AgentSave = SaveRow & { agentName: string }

/** The copy's newest saves that agents with a name made. */
async function agentSaves(root: string): Promise<AgentSave[]> {
  const { rows } = await getHistoryWindowQuiet(root, 'all', SEEN_WINDOW).catch(() => ({ rows: [] as SaveRow[] }))
  return rows.filter((row): row is AgentSave => row.by === 'agent' && !!row.agentName)
}

function note(agents: Map<string, LastSeen>, { agentName, agent, agentModel, date }: AgentSave): void {
  const at = Date.parse(date)
  const key = agentStable(agentName)
  const before = agents.get(key)
  if (Number.isNaN(at) || (before && before.at >= at)) return
  agents.set(key, {
    ...before,
    name: agentName,
    ...(agent && { client: agent }),
    ...(agentModel && { model: agentModel }),
    at,
    what: 'save',
  })
}
