import { join } from 'node:path'
import { type Refused, refused } from '../../base/refused.ts'
import { boardsDir, type HostedProject, projectTeamOf, tagsRoot } from '../projects/hosted-project.ts'
import { teamIdRefusal } from './team-api.ts'

/** A team's board: whose it is, and the folder that keeps what this computer knows of it and has yet to send. */
export type TeamBoard = { ok: true; team: string; dir: string }

const BOARD_UNKNOWN = "this project's team could not be read (offline, or signed out): the board is the team's"

export function teamBoard(team: string): TeamBoard | Refused {
  return teamIdRefusal(team) ?? { ok: true, team, dir: boardDirOf(team) }
}

/** The board of the team that a hosted project belongs to. */
export async function boardAt({ id }: Pick<HostedProject, 'id'>): Promise<TeamBoard | Refused> {
  const team = await projectTeamOf(id)
  return team === null ? refused(BOARD_UNKNOWN) : teamBoard(team)
}

/** The caller's own project, when it is a hosted one of this team. */
export async function boardFrom(team: string, folder: string | undefined): Promise<HostedProject | null> {
  const project = folder === undefined ? undefined : tagsRoot(folder)
  return project?.ok && (await projectTeamOf(project.id)) === team ? project : null
}

export function boardDirOf(team: string): string {
  return join(boardsDir(), team.replace(/[^A-Za-z0-9_-]/g, '_'))
}
