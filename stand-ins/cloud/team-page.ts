/*
 * Lets signed-in people list and read their teams, change a team's swarm rule, and let others in
 * or take that back. Every handler gets the account from byAccount and checks its badge on the
 * team before it touches anything. Somebody outside the team gets the same 404 as for a team that
 * does not exist; a member who does not manage gets a 403. Changes to the rule or to who is let in
 * are followed by a word to the bells where open sockets are concerned.
 */
import { isMailAddress } from '../../src/base/mail-address.ts'
import { type Account, accountByEmail } from './accounts.ts'
import type { Cloud } from './cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from './http/answer.ts'
import { byAccount, type Route } from './http/routes.ts'
import { letOut, takeLinesBack } from './invite.ts'
import { projectsOfTeam } from './projects.ts'
import { addMember, badgeOf, invitationsOf, inviteToTeam, setSwarm, teamById, teamsOf } from './teams.ts'

/** What people see and change of their teams. */
export const teamPage: Route[] = [
  byAccount('api', 'GET', '/api/teams', listTeams),
  byAccount('api', 'GET', '/api/teams/:team', readTeam),
  byAccount('api', 'POST', '/api/teams/:team/rules', changeRules),
  byAccount('api', 'POST', '/api/teams/:team/members', letIn),
  byAccount('api', 'GET', '/api/teams/:team/invited', listInvited),
  byAccount('api', 'DELETE', '/api/teams/:team/invited', takeBack),
]

function listTeams(cloud: Cloud, _ask: Ask, account: Account): Answer {
  return ok({ teams: teamsOf(cloud.state, account.id).map(({ id, name, badge }) => ({ id, name, badge })) })
}

function readTeam(cloud: Cloud, ask: Ask, account: Account): Answer {
  const team = teamById(cloud.state, ask.params.team!)
  // Any badge is enough to read, a visitor's included.
  if (!team || !badgeOf(cloud.state, team.id, account.id)) return refuse(404, 'not_found', 'no such team')
  const projects = projectsOfTeam(cloud.state, team.id).map(({ id, displayName, address }) => {
    return { repositoryId: id, displayName, name: address }
  })
  return ok({ team: { id: team.id, name: team.name, rules: { swarm: team.swarm } }, projects })
}

function changeRules(cloud: Cloud, ask: Ask, account: Account): Answer {
  const badge = badgeOf(cloud.state, ask.params.team!, account.id)
  const swarm = text(ask.body.swarm)
  if (!badge) return refuse(404, 'not_found', 'no such team')
  // The same test as in managerRefusal, but with words about rules instead of people.
  if (badge !== 'owner' && badge !== 'admin')
    return refuse(403, 'not_admin', "only the team's owner and admins change its rules")
  if (!['off', 'files', 'full'].includes(swarm)) return refuse(400, 'bad_rule', 'the rule is off, files or full')
  setSwarm(cloud.state, ask.params.team!, swarm)
  // What agents are said to do changes with it.
  for (const { id } of projectsOfTeam(cloud.state, ask.params.team!)) {
    // Rung for each of the team's projects, and only after setSwarm, so whoever answers finds the
    // new rule in place.
    cloud.bells.ringPeople(id, { v: 1, kind: 'presence-ask' })
  }
  return ok()
}

/** Whoever is on the team already keeps their badge. */
function letIn(cloud: Cloud, ask: Ask, account: Account): Answer {
  const refusal = managerRefusal(cloud, ask, account)
  if (refusal) return refusal
  const team = ask.params.team!
  const email = text(ask.body.email)
  if (!isMailAddress(email)) return refuse(400, 'bad_request', 'that is no e-mail address')
  const guest = accountByEmail(cloud.state, email)
  // Without an account there is nobody to add yet: the address is kept as an invitation, and waits
  // tells the asker so.
  if (!guest) {
    inviteToTeam(cloud.state, team, email)
    return ok({ waits: true })
  }
  // The check matters because addMember replaces a badge: without it, letting in an owner again
  // would make them an editor and put the projects' tokens out of date.
  if (!badgeOf(cloud.state, team, guest.id)) addMember(cloud.state, team, guest.id, 'editor')
  return ok({ name: guest.name })
}

function listInvited(cloud: Cloud, ask: Ask, account: Account): Answer {
  // The invited addresses are read only when there is no refusal.
  return managerRefusal(cloud, ask, account) ?? ok({ invited: invitationsOf(cloud.state, ask.params.team!) })
}

/** With the lines that somebody was to get, it takes back those alone; else all that lets them in, or did so already. */
function takeBack(cloud: Cloud, ask: Ask, account: Account): Answer {
  const refusal = managerRefusal(cloud, ask, account)
  if (refusal) return refusal
  const team = ask.params.team!
  const email = text(ask.body.email)
  const lines = text(ask.body.lines)
  const why = lines === '' ? letOut(cloud.state, team, email) : takeLinesBack(cloud.state, team, email, lines)
  // Both ways answer a reason when they could not take it back; the bells then are not called.
  if (why) return refuse(400, 'stays', why)
  cloud.bells.review()
  return ok()
}

/**
 * Undefined means go ahead, so callers must return whatever else comes back before they act.
 */
function managerRefusal(cloud: Cloud, ask: Ask, account: Account): Answer | undefined {
  const badge = badgeOf(cloud.state, ask.params.team!, account.id)
  if (!badge) return refuse(404, 'not_found', 'no such team')
  if (badge === 'owner' || badge === 'admin') return undefined
  return refuse(403, 'not_admin', "only the team's owner and admins let people in")
}
