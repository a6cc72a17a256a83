import { join } from 'node:path'
import { type Refused, refused } from '../../base/refused.ts'
import { boardsDir, type HostedProject, projectTeamOf, TEAM_UNKNOWN, tagsRoot } from '../projects/hosted-project.ts'
import { teamIdRefusal } from './team-api.ts'

/** A team's board: whose it is, and the folder that keeps what this computer knows of it and has yet to send. */
type TeamBoard = { ok: true; team: string; dir: string }

export function teamBoard(team: string): TeamBoard | Refused {
  return teamIdRefusal(team) ?? { ok: true, team, dir: boardDirOf(team) }
}

/** The board of the team that a hosted project belongs to. */
export async function boardAt({ id }: Pick<HostedProject, 'id'>): Promise<TeamBoard | Refused> {
  const team = await projectTeamOf(id)
  return team === null ? refused(`${TEAM_UNKNOWN}: the board is the team's`) : teamBoard(team)
}

/** The caller's own project, when it is a hosted one of this team. */
export async function boardFrom(team: string, folder: string | undefined): Promise<HostedProject | null> {
  const project = folder === undefined ? undefined : tagsRoot(folder)
  return project?.ok && (await projectTeamOf(project.id)) === team ? project : null
}

export function boardDirOf(team: string): string {
  return join(boardsDir(), team.replace(/[^A-Za-z0-9_-]/g, '_'))
}
