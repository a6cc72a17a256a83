/*
 * Keeps teams, their members with one badge each, and the invitations of people who are still to
 * join. Membership changes go through addMember and removeMember, which also raise the scope of
 * the team's projects, so that tokens made for the old membership no longer count. An invitation
 * waits under an e-mail address until takeInvitations turns it into an editor's place.
 */
import { randomBytes } from 'node:crypto'
import type { CloudState } from './cloud-state.ts'

/** What a member may do: owners and admins manage, editors write, readers read, visitors read but see no board. */
export const BADGES = ['owner', 'admin', 'editor', 'reader', 'visitor'] as const
/**
 * Derived from the list above, so a new badge needs to be added only there.
 */
export type Badge = (typeof BADGES)[number]

type Team = { id: string; name: string; swarm: string }
type Member = { account: string; name: string; email: string; badge: Badge }

/**
 * The team starts with no members at all, so the caller has to add an owner. The id is 8 random
 * bytes, written as 16 hex digits.
 */
export function makeTeam(state: CloudState, name: string): Team {
  const team = { id: randomBytes(8).toString('hex'), name, swarm: 'files' }
  state.prepare('INSERT INTO teams (id, name, swarm) VALUES (?, ?, ?)').run(team.id, team.name, team.swarm)
  return team
}

/**
 * Also the way to change a badge: a row for the same member is replaced.
 */
export function addMember(state: CloudState, team: string, account: string, badge: Badge): void {
  state.prepare('INSERT OR REPLACE INTO members (team, account, badge) VALUES (?, ?, ?)').run(team, account, badge)
  refreshTokens(state, team)
}

export function removeMember(state: CloudState, team: string, account: string): void {
  state.prepare('DELETE FROM members WHERE team = ? AND account = ?').run(team, account)
  refreshTokens(state, team)
}

export function teamById(state: CloudState, id: string): Team | undefined {
  return state.prepare('SELECT id, name, swarm FROM teams WHERE id = ?').get(id) as Team | undefined
}

export function teamByName(state: CloudState, name: string): Team | undefined {
  return state.prepare('SELECT id, name, swarm FROM teams WHERE name = ?').get(name) as Team | undefined
}

export function setSwarm(state: CloudState, team: string, swarm: string): void {
  state.prepare('UPDATE teams SET swarm = ? WHERE id = ?').run(swarm, team)
}

/**
 * Undefined for somebody who is not on the team, which callers use as the test of membership.
 */
export function badgeOf(state: CloudState, team: string, account: string): Badge | undefined {
  const badge = state.prepare('SELECT badge FROM members WHERE team = ? AND account = ?').pluck().get(team, account)
  return badge as Badge | undefined
}

/**
 * In the order of the teams' own rows, not in the order of joining.
 */
export function teamsOf(state: CloudState, account: string): (Team & { badge: Badge })[] {
  const teams = state.prepare(
    'SELECT id, name, swarm, badge FROM members JOIN teams ON id = team WHERE account = ? ORDER BY teams.rowid',
  )
  return teams.all(account) as (Team & { badge: Badge })[]
}

/**
 * Members whose account is deleted are left out here, though badgeOf would still find their row.
 */
export function membersOf(state: CloudState, team: string): Member[] {
  const members = state.prepare(
    `SELECT account, name, email, badge FROM members JOIN accounts ON id = account
     WHERE team = ? AND deleted = 0 ORDER BY accounts.rowid`,
  )
  return members.all(team) as Member[]
}

/** Who is on a team decides who opens its projects: tokens made before are out of date. */
function refreshTokens(state: CloudState, team: string): void {
  // Counts up for every project of the team, from 4 to 5 for instance, even if the badge written
  // is the one already held.
  state.prepare('UPDATE projects SET scope = scope + 1 WHERE team = ?').run(team)
}

/** Keeps a place on the team for whoever shows that the address is theirs. */
export function inviteToTeam(state: CloudState, team: string, email: string): void {
  state.prepare('INSERT OR IGNORE INTO invitations (team, email) VALUES (?, ?)').run(team, email)
}

export function invitationsOf(state: CloudState, team: string): string[] {
  return state.prepare('SELECT email FROM invitations WHERE team = ?').pluck().all(team) as string[]
}

/**
 * Asks whether any team at all has invited the address.
 */
export function isInvited(state: CloudState, email: string): boolean {
  return state.prepare('SELECT 1 FROM invitations WHERE email = ?').get(email) !== undefined
}

/**
 * True only if there was an invitation to drop.
 */
export function dropInvitation(state: CloudState, team: string, email: string): boolean {
  return state.prepare('DELETE FROM invitations WHERE team = ? AND email = ?').run(team, email).changes > 0
}

/** Called for an address that was just shown to be the account's, or whose owner has come with the key that they got. */
export function takeInvitations(state: CloudState, account: string, email: string): void {
  // Deleting and reading in one statement means that each invitation is used once. Somebody
  // already on the team loses the invitation too, but keeps their badge.
  const teams = state.prepare('DELETE FROM invitations WHERE email = ? RETURNING team').pluck().all(email) as string[]
  for (const team of teams) if (!badgeOf(state, team, account)) addMember(state, team, account, 'editor')
}
