import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { asFields, asList, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { isRecent } from '../../base/times.ts'
import { type ThreadAuthor, threadAuthor } from '../../install/agent-names.ts'
import type { Position } from '../engine/history-records.ts'
import { readPosition } from '../history/position.ts'
import { boardsDir, type HostedProject, projectTeamOf, tagsRoot, teamUnknown } from '../projects/hosted-project.ts'
import { noteTeamRule, type SwarmRule, TEAM_RULES_MS, teamApi, teamApiRefusal, teamIdRefusal } from './team-rules.ts'
import { type ThreadTarget, threadOn, threadOnTeam, type WireTarget } from './thread-target.ts'

const BOARD_NOT_HOSTED = "the board is the team's of a hosted project: push it first (`quarn push`)"

/** A team's board: whose it is, and the folder that keeps what this computer knows of it and has yet to send. */
type TeamBoard = { ok: true; team: string; dir: string }

export function teamBoard(team: string): TeamBoard | Refused {
  return teamIdRefusal(team) ?? { ok: true, team, dir: boardDirOf(team) }
}

/** The board of the team that a hosted project belongs to. */
export async function boardAt({ id }: Pick<HostedProject, 'id'>): Promise<TeamBoard | Refused> {
  const team = await projectTeamOf(id)
  return team === null ? teamUnknown(id, "the board is the team's") : teamBoard(team)
}

/** The caller's own project, when it is a hosted one of this team. */
async function boardFrom(team: string, folder: string | undefined): Promise<HostedProject | null> {
  const project = folder === undefined ? undefined : tagsRoot(folder)
  return project?.ok && (await projectTeamOf(project.id)) === team ? project : null
}

export function boardDirOf(team: string): string {
  return join(boardsDir(), team.replace(/[^A-Za-z0-9_-]/g, '_'))
}

/** A thread of a board, and the caller's own copy when it is one of that team's projects. */
export type OnBoard = { team: string; dir: string; on: WireTarget; project: HostedProject | null }
export type AskedOn = ({ ok: true } & OnBoard) | Refused

/** How the operations of a team's board are asked for: `from` is the caller's project folder. */
export type TeamOptions = { from?: string }

/** A thread as a project's folder points at it. `problem` is what is wrong with the caller's other words. */
export async function onProjectBoard(folder: string, target: ThreadTarget, problem?: string): Promise<AskedOn> {
  const project = tagsRoot(folder, BOARD_NOT_HOSTED)
  if (!project.ok) return project
  const board = await boardAt(project)
  if (!board.ok) return board
  if (problem) return refused(problem)
  const found = threadOn(project, target)
  return found.ok ? { ...board, on: found.on, project: { root: project.root, id: project.id } } : found
}

/** A thread as somebody points at it who has only the team. */
export async function onTeamBoard(
  team: string,
  target: ThreadTarget,
  { from }: TeamOptions = {},
  problem?: string,
): Promise<AskedOn> {
  const board = teamBoard(team)
  if (!board.ok) return board
  if (problem) return refused(problem)
  const found = threadOnTeam(target)
  return found.ok ? { ...board, on: found.on, project: await boardFrom(team, from) } : found
}

/** Where the caller's copy stands; null when there is none, or it cannot be read. */
export async function positionOf(project: HostedProject | null): Promise<Position | null> {
  return project && (await readPosition(project.root).catch(() => null))
}

/** What a call to a board always says; the board applies one `op` once, however often it is sent. */
export type BoardCall = { op: string; on: WireTarget; branch?: string } & ThreadAuthor

/** What every call to the board says of itself. */
export function boardCall(
  on: WireTarget,
  position: Position | null,
  { person = false }: { person?: boolean },
): BoardCall {
  const branch = position?.branchId?.toLowerCase()
  return { op: randomUUID(), on, ...(branch && { branch }), ...threadAuthor({ person }) }
}

/** What stands above a team's board: the team, its rule, and its projects. */
type BoardHeader = {
  team: { id: string; name: string; swarm: SwarmRule }
  projects: { id: string; name: string }[]
  /** The project that was asked about. */
  here?: string
}
type HeaderAnswer = ({ ok: true } & BoardHeader) | Refused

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
  if (team === null) return teamUnknown(project.id)
  const header = await boardOfTeam(team)
  return header.ok ? { ...header, here: project.id } : header
}

function named({ repositoryId: id, displayName, name }: Record<string, unknown>): { id: string; name: string }[] {
  return typeof id === 'string' ? [{ id, name: words(displayName) ?? words(name) ?? id.slice(0, 8) }] : []
}
