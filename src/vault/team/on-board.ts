import { randomUUID } from 'node:crypto'
import { type Refused, refused } from '../../base/refused.ts'
import { threadAuthor } from '../../install/agent-names.ts'
import type { Position } from '../engine/history-records.ts'
import { readPosition } from '../history/position.ts'
import { type HostedProject, tagsRoot } from '../projects/hosted-project.ts'
import type { BoardCall } from './outbox.ts'
import { BOARD_NOT_HOSTED, boardAt, boardFrom, teamBoard } from './team-board.ts'
import { type ThreadTarget, threadOn, threadOnTeam, type WireTarget } from './thread-target.ts'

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

/** What every call to the board says of itself. */
export function boardCall(
  on: WireTarget,
  position: Position | null,
  { person = false }: { person?: boolean },
): BoardCall {
  const branch = position?.branchId?.toLowerCase()
  return { op: randomUUID(), on, ...(branch && { branch }), ...threadAuthor({ person }) }
}
