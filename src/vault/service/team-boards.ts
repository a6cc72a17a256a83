import type { RunningService } from './service-types.ts'

/** The boards of the account's teams, as the service hears them. */
type TeamBoards = { sweep(): Promise<void>; close(): void }

export function teamBoards({ host, tell }: RunningService): TeamBoards {
  const held = new Set<string>()
  let sweeping = false
  let closed = false

  function release(team: string): void {
    host.releaseTeam?.(team)
    held.delete(team)
  }

  function hold(team: string): void {
    held.add(team)
    host.holdTeam?.(team, news => {
      if (news.kind === 'threads' || news.kind === 'outbox') tell({ kind: 'ring', path: '', repository: '', news })
    })
    host.say(`hearing the board of team ${team}`)
  }

  return {
    async sweep() {
      if (!host.teamBoards || !host.holdTeam || sweeping || closed) return
      sweeping = true
      const teams = await host.teamBoards().catch(() => null)
      sweeping = false
      // Signed out or without the cloud, the teams are those of before.
      if (!teams || closed) return
      for (const team of [...held].filter(team => !teams.includes(team))) {
        release(team)
        host.say(`stopped hearing the board of team ${team}`)
      }
      for (const team of teams) if (!held.has(team)) hold(team)
    },
    close() {
      closed = true
      for (const team of [...held]) release(team)
    },
  }
}
