import type { CloudState } from './cloud-state.ts'
import { addMember, badgeOf } from './teams.ts'

/** Keeps a place on the team for whoever shows that the address is theirs. */
export function inviteToTeam(state: CloudState, team: string, email: string): void {
  state.prepare('INSERT OR IGNORE INTO invitations (team, email) VALUES (?, ?)').run(team, email)
}

export function invitationsOf(state: CloudState, team: string): string[] {
  return state.prepare('SELECT email FROM invitations WHERE team = ?').pluck().all(team) as string[]
}

export function dropInvitation(state: CloudState, team: string, email: string): void {
  state.prepare('DELETE FROM invitations WHERE team = ? AND email = ?').run(team, email)
}

/** Called for an address that was just shown to be the account's. */
export function takeInvitations(state: CloudState, account: string, email: string): void {
  const teams = state.prepare('DELETE FROM invitations WHERE email = ? RETURNING team').pluck().all(email) as string[]
  for (const team of teams) if (!badgeOf(state, team, account)) addMember(state, team, account, 'editor')
}
