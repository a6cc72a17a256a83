/*
 * Shows an account its teams and lets owners and admins change a team's swarm rule or add members.
 * The account's badge on the team decides everything: without one the team is answered as not
 * found, and with one below admin the changes are refused. The handlers read and write the team
 * data in cloud.state.
 */
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import { type Account, accountByEmail } from '../state/accounts.ts'
import { projectsOfTeam } from '../state/projects.ts'
import { addMember, badgeOf, setSwarm, teamById, teamsOf } from '../state/teams.ts'

export const teams: Route[] = [
  byAccount('api', 'GET', '/api/teams', listTeams),
  byAccount('api', 'GET', '/api/teams/:team', readTeam),
  byAccount('api', 'POST', '/api/teams/:team/rules', changeRules),
  byAccount('api', 'POST', '/api/teams/:team/members', letIn),
]

function listTeams(cloud: Cloud, _ask: Ask, account: Account): Answer {
  return ok({ teams: teamsOf(cloud.state, account.id).map(({ id, name, badge }) => ({ id, name, badge })) })
}

function readTeam(cloud: Cloud, ask: Ask, account: Account): Answer {
  const team = teamById(cloud.state, ask.params.team!)
  // An unknown team and one without a badge for the asker get the same answer, so it does not tell
  // whether the team exists.
  if (!team || !badgeOf(cloud.state, team.id, account.id)) return refuse(404, 'not_found', 'no such team')
  const projects = projectsOfTeam(cloud.state, team.id).map(({ id, displayName, address }) => {
    // Here name carries the project's address; the readable title is displayName.
    return { repositoryId: id, displayName, name: address }
  })
  return ok({ team: { id: team.id, name: team.name, rules: { swarm: team.swarm } }, projects })
}

function changeRules(cloud: Cloud, ask: Ask, account: Account): Answer {
  const badge = badgeOf(cloud.state, ask.params.team!, account.id)
  const swarm = text(ask.body.swarm)
  if (!badge) return refuse(404, 'not_found', 'no such team')
  if (badge !== 'owner' && badge !== 'admin')
    return refuse(403, 'not_admin', "only the team's owner and admins change its rules")
  // Only these three exact words reach setSwarm; a refused one leaves the rule unchanged.
  if (!['off', 'files', 'full'].includes(swarm)) return refuse(400, 'bad_rule', 'the rule is off, files or full')
  setSwarm(cloud.state, ask.params.team!, swarm)
  return ok()
}

/** Whoever is on the team already keeps their badge. */
function letIn(cloud: Cloud, ask: Ask, account: Account): Answer {
  const team = ask.params.team!
  const badge = badgeOf(cloud.state, team, account.id)
  if (!badge) return refuse(404, 'not_found', 'no such team')
  if (badge !== 'owner' && badge !== 'admin')
    return refuse(403, 'not_admin', "only the team's owner and admins let people in")
  const email = text(ask.body.email)
  const guest = accountByEmail(cloud.state, email)
  // One answer covers both an address without an account and an account not yet verified. The
  // badge check comes earlier, so only owners and admins learn this much about an address.
  if (!guest?.verified) {
    return refuse(404, 'no_account', `nobody has signed in as ${email} with a code yet: ask them to do that first`)
  }
  if (!badgeOf(cloud.state, team, guest.id)) addMember(cloud.state, team, guest.id, 'editor')
  return ok({ name: guest.name })
}
