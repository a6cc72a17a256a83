import { join } from 'node:path'
import { asFields, asList, words } from '../../base/json-of.ts'
import { isRecent } from '../../base/recent.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { boardsDir, type HostedProject, projectTeamOf, TEAM_UNKNOWN, tagsRoot } from '../projects/hosted-project.ts'
import { teamApi, teamApiRefusal, teamIdRefusal } from './team-api.ts'
import { noteTeamRule, type SwarmRule, TEAM_RULES_MS } from './team-rules.ts'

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

/** What stands above a team's board: the team, its rule, and its projects. */
type BoardHeader = {
  team: { id: string; name: string; swarm: SwarmRule }
  projects: { id: string; name: string }[]
  /** The project that was asked about. */
  here?: string
}
type HeaderAnswer = ({ ok: true } & BoardHeader) | Refused

export const BOARD_NOT_HOSTED = "the board is the team's of a hosted project: push it first (`quarn push`)"

const boardsKept = new Map<string, { at: number; header: BoardHeader }>()

export async function boardOfTeam(team: string): Promise<HeaderAnswer> {
  const refusal = teamIdRefusal(team)
  if (refusal) return refusal
  const kept = boardsKept.get(team)
  if (kept && isRecent(kept.at, TEAM_RULES_MS)) return { ok: true, ...kept.header }
  try {
    const answer = await teamApi(team)
    const said = asFields(answer.json)
    const { name, rules } = asFields(said.team)
    if (answer.status !== 200 || typeof name !== 'string' || name === '') {
      return teamApiRefusal(answer, 'the team could not be read')
    }
    const projects = asList(said.projects).map(asFields)
    const header = { team: { id: team, name, swarm: noteTeamRule(team, rules) }, projects: projects.flatMap(named) }
    boardsKept.set(team, { at: Date.now(), header })
    return { ok: true, ...header }
  } catch (error) {
    return refused((error as Error).message)
  }
}

export async function boardOfProject(folder: string): Promise<HeaderAnswer> {
  const project = tagsRoot(folder, BOARD_NOT_HOSTED)
  if (!project.ok) return project
  const team = await projectTeamOf(project.id)
  if (team === null) return refused(TEAM_UNKNOWN)
  const header = await boardOfTeam(team)
  return header.ok ? { ...header, here: project.id } : header
}

function named({ repositoryId: id, displayName, name }: Record<string, unknown>): { id: string; name: string }[] {
  return typeof id === 'string' ? [{ id, name: words(displayName) ?? words(name) ?? id.slice(0, 8) }] : []
}
