import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text, texts } from '../http/answer.ts'
import { byAccount, projectFor, type Route } from '../http/routes.ts'
import { type Account, accountById } from '../state/accounts.ts'
import {
  type Access,
  accessOf,
  type Project,
  projectById,
  setProtection,
  setPublicLink,
  sharesOf,
} from '../state/projects.ts'
import { membersOf, teamById } from '../state/teams.ts'

export const projectAccess: Route[] = [
  byAccount('site', 'POST', '/api/vault/access', changeVisibility),
  byAccount('site', 'GET', '/api/vault/people', listPeople),
  byAccount('site', 'GET', '/api/vault/protect', readProtection),
  byAccount('site', 'POST', '/api/vault/protect', changeProtection),
  byAccount('api', 'GET', '/api/vault/role', readRole),
]

function changeVisibility(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.body.repositoryId)
  if (!found.ok) return found.answer
  if (typeof ask.body.publicLink !== 'boolean') return refuse(400, 'bad_request', 'say whether it gets a public link')
  if (!found.access.manages) {
    return refuse(403, 'not_admin', "only the team's owner and admins switch a project between private and public")
  }
  setPublicLink(cloud.state, found.project.id, ask.body.publicLink)
  cloud.bells.review()
  return ok()
}

function listPeople(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.query.get('repository'))
  if (!found.ok) return found.answer
  const { project, access } = found
  if (access.role === null) return refuse(403, 'no_access', 'only the people of a project see who they are')
  const members = membersOf(cloud.state, project.team)
  const onTeam = new Set(members.map(member => member.account))
  const shares = sharesOf(cloud.state, project.id).filter(share => !onTeam.has(share.account))
  return ok({
    role: access.role,
    runs: false,
    team: teamById(cloud.state, project.team)?.name ?? null,
    publicLink: project.publicLink,
    people: [
      ...members.map(({ account: id, name, email, badge }) => {
        const { role } = accessOf(cloud.state, project, accountById(cloud.state, id)!)
        return { id, name, email, role, badge }
      }),
      ...shares.map(({ account: id, name, role }) => ({ id, name, role })),
    ],
  })
}

function readProtection(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.query.get('repository'))
  return found.ok ? protectionOf(found.project, found.access) : found.answer
}

function changeProtection(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.body.repository)
  if (!found.ok) return found.answer
  if (!found.access.manages) return refuse(403, 'not_admin', "only the team's owner and admins protect main")
  const { off, people, badges } = ask.body
  setProtection(cloud.state, found.project.id, off === true ? null : { people: texts(people), badges: texts(badges) })
  cloud.bells.review()
  const changed = projectFor(cloud, account, found.project.id)
  return changed.ok ? protectionOf(changed.project, changed.access) : changed.answer
}

function protectionOf({ protection }: Project, access: Access): Answer {
  // Somebody who only reads a public project learns whether main is protected, not who the people are.
  const { people = [], badges = [] } = (access.role !== null && protection) || {}
  return ok({ protected: protection !== null, people, badges, you: access.pushesMain })
}

/** Somebody who is not on a project has no role there; only one that is deleted is not there to have a role on. */
function readRole(cloud: Cloud, ask: Ask, account: Account): Answer {
  const project = projectById(cloud.state, text(ask.query.get('repository')).toLowerCase())
  if (!project || project.deletedAt !== null) return refuse(404, 'not_found', 'no such project')
  const { reads, role, manages, owns } = accessOf(cloud.state, project, account)
  const may = { delete: owns, access: manages, rename: role === 'write', people: manages }
  return ok({ role, manages, may, ...(reads && { region: project.region }) })
}
