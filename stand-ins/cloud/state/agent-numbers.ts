import { createHash } from 'node:crypto'
import type { CloudState } from './cloud-state.ts'

/** The number of an agent's session on its team's board, given out at its first entry. */
export function giveAgentNumber(state: CloudState, team: string, client: string, session: string): number {
  state
    .prepare(
      `INSERT OR IGNORE INTO agents (team, client, session, number)
       VALUES (@team, @client, @session, (SELECT coalesce(max(number), 0) + 1 FROM agents WHERE team = @team))`,
    )
    .run({ team, client, session })
  return agentNumber(state, team, client, session)!
}

export function agentNumber(state: CloudState, team: string, client: string, session: string): number | undefined {
  const known = state.prepare('SELECT number FROM agents WHERE team = ? AND client = ? AND session = ?')
  return known.pluck().get(team, client, session) as number | undefined
}

/** The numbers of a team's agents by the short key under which their presence is said. */
export function numbersByPresence(state: CloudState, team: string): Map<string, number> {
  const agents = state.prepare('SELECT client, session, number FROM agents WHERE team = ?').all(team)
  const rows = agents as { client: string; session: string; number: number }[]
  return new Map(rows.map(({ client, session, number }) => [presenceKey(client, session), number]))
}

export function presenceKey(client: string, session: string): string {
  return createHash('sha256').update(`${client}:${session}`).digest('hex').slice(0, 16)
}
