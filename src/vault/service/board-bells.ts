import { type Doorbell, openDoorbell } from '../cloud/bell-connection.ts'
import { boardBell } from '../cloud/vault-bells.ts'
import { applyThreadRing } from '../team/kept-threads.ts'
import { boardDirOf } from '../team/team-board.ts'
import { sendBoardOutbox } from './board-outbox.ts'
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
