import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, refuse, text } from '../http/answer.ts'
import { projectFor } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { badgeOf } from '../state/teams.ts'

/** What runners and secrets belong to: one project, or all of a team's. */
type ActionPlace = { key: string; changes: boolean; manages: boolean }

/** The place that a request names, and whether its asker may change what belongs to it, and what is others' there. */
export function actionPlace(cloud: Cloud, ask: Ask, account: Account): ActionPlace | Answer {
  const team = ask.method === 'GET' ? ask.query.get('team') : ask.body.team
  if (typeof team === 'string') {
    const badge = badgeOf(cloud.state, team, account.id)
    if (badge === undefined) return refuse(404, 'not_found', 'no such team, or you are not on it')
    const manages = badge === 'owner' || badge === 'admin'
    return { key: `team/${team}`, changes: manages || badge === 'editor', manages }
  }
  const found = projectFor(cloud, account, ask.method === 'GET' ? ask.query.get('project') : text(ask.body.project))
  if (!found.ok) return found.answer
  if (found.access.role === null) return refuse(404, 'not_found', 'no such project, or you are not on it')
  const { role, manages } = found.access
  return { key: `project/${found.project.id}`, changes: role === 'write', manages }
}

export function onlyReads(): Answer {
  return refuse(403, 'no_write', 'you can read this, but not change it')
}
