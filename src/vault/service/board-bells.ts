import { asFields, words } from '../../base/json-of.ts'
import { askSite } from '../cloud/ask-site.ts'
import { boardBell, type Doorbell, openDoorbell } from '../cloud/bell-connection.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { isTeamId } from '../cloud/team-requests.ts'
import { tellLiveChanged } from '../engine/tree-changes.ts'
import { applyThreadRing } from '../team/kept-threads.ts'
import { boardDirOf } from '../team/team-board.ts'
import { sendBoardOutbox } from './retry-posts-and-tags.ts'
import type { RingNews } from './service-host.ts'

type OnNews = (news: RingNews) => void
type BoardBell = { socket?: Doorbell; holders: Map<string, OnNews> }

/** The bells of team boards in this process. All who want a team's news share one. */
const boardBells = new Map<string, BoardBell>()

/** Hears a team's board on somebody's behalf; a second time it only gives them another handler. */
export function holdBoardBell(team: string, holder: string, onNews: OnNews): void {
  const held = boardBells.get(team)
  if (held) {
    held.holders.set(holder, onNews)
    return
  }
  const bell: BoardBell = { holders: new Map([[holder, onNews]]) }
  boardBells.set(team, bell)
  const tell = (news: RingNews) => {
    for (const hear of [...bell.holders.values()]) hear(news)
  }
  bell.socket = openDoorbell({
    ...boardBell(team),
    wanted: () => boardBells.get(team) === bell,
    onOpen: () => sendBoardOutbox(team, tell, true),
    onMessage: message => {
      if (message.kind === 'threads') void threadsRang(team, message, tell)
    },
  })
}

export function releaseBoardBell(team: string, holder: string): void {
  const bell = boardBells.get(team)
  bell?.holders.delete(holder)
  if (!bell || bell.holders.size > 0) return
  boardBells.delete(team)
  bell.socket?.close()
}

/** The boards that this process hears, for the tool's status. */
export function boardBellsHeld(): { team: string; open: boolean; holders: number }[] {
  return [...boardBells].map(([team, { socket, holders }]) => ({
    team,
    open: socket?.open ?? false,
    holders: holders.size,
  }))
}

async function threadsRang(team: string, ring: Record<string, unknown>, tell: OnNews): Promise<void> {
  const news = { kind: 'threads', at: Date.now(), msg: { ...ring, team } }
  try {
    const { changed } = await applyThreadRing(boardDirOf(team), team, ring)
    tell({ ...news, applied: changed > 0 })
  } catch (error) {
    tell({ ...news, applied: false, error: (error as Error).message })
  }
}

const TEAMS_WAIT_MS = 5000

/** The teams whose boards this account may read, or null when that cannot be told now. */
export async function myTeamIds(): Promise<string[] | null> {
  const asked = await askSite(`${apiOrigin()}/api/teams`, { timeoutMs: TEAMS_WAIT_MS })
  if (!asked.ok || !Array.isArray(asked.said.teams)) return null
  const open = asked.said.teams.map(asFields).filter(({ badge }) => badge !== 'visitor')
  return open.flatMap(({ id }) => words(id) ?? []).filter(isTeamId)
}

const APP_TEAMS_HOLDER = 'app:teams'

/** The teams whose boards this process hears for itself. */
const appTeams = new Set<string>()

/** Hears the boards of the account's teams in this process, while no background service does; `needless` tells when. */
export async function holdAppTeamBells(needless: () => boolean): Promise<void> {
  const teams = await myTeamIds()
  if (!teams || needless()) return
  for (const team of [...appTeams].filter(team => !teams.includes(team))) release(team)
  for (const team of teams) {
    if (appTeams.has(team)) continue
    appTeams.add(team)
    holdBoardBell(team, APP_TEAMS_HOLDER, ({ kind }) => {
      if (kind === 'threads' || kind === 'outbox') tellLiveChanged('')
    })
  }
}

export function releaseAppTeamBells(): void {
  for (const team of [...appTeams]) release(team)
}

/** The teams whose boards this process hears for itself, for the tool's status. */
export function appTeamBellsHeld(): string[] {
  return [...appTeams]
}

function release(team: string): void {
  appTeams.delete(team)
  releaseBoardBell(team, APP_TEAMS_HOLDER)
}
