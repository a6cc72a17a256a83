import { tellLiveChanged } from '../engine/tree-changes.ts'
import { holdBoardBell, releaseBoardBell } from './board-bells.ts'
import { myTeamIds } from './my-teams.ts'

const APP_TEAMS_HOLDER = 'app:teams'

const held = new Set<string>()

/** Hears the boards of the account's teams in this process, while no background service does; `needless` tells when. */
export async function holdAppTeamBells(needless: () => boolean): Promise<void> {
  const teams = await myTeamIds()
  if (!teams || needless()) return
  for (const team of [...held].filter(team => !teams.includes(team))) release(team)
  for (const team of teams) {
    if (held.has(team)) continue
    held.add(team)
    holdBoardBell(team, APP_TEAMS_HOLDER, ({ kind }) => {
      if (kind === 'threads' || kind === 'outbox') tellLiveChanged('')
    })
  }
}

export function releaseAppTeamBells(): void {
  for (const team of [...held]) release(team)
}

/** The teams whose boards this process hears for itself, for the tool's status. */
export function appTeamBellsHeld(): string[] {
  return [...held]
}

function release(team: string): void {
  held.delete(team)
  releaseBoardBell(team, APP_TEAMS_HOLDER)
}
