import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccount, projectFor, type Route } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { type Project, projectsOf, renameProject } from '../state/projects.ts'

export const projectList: Route[] = [
  byAccount('site', 'GET', '/api/me/shares', listProjects),
  byAccount('api', 'POST', '/api/vault/rename', rename),
]

const NAME_MOST = 60

function listProjects(cloud: Cloud, _ask: Ask, account: Account): Answer {
  const { own, received } = projectsOf(cloud.state, account.id)
  return ok({
    projects: own.map(project => listed(cloud, project)),
    received: received.map(({ role, since, ...project }) => ({ ...listed(cloud, project), permission: role, since })),
  })
}

function listed(cloud: Cloud, project: Project): Record<string, unknown> {
  const { id, address, displayName, updated } = project
  return { repositoryId: id, name: address, displayName, updatedAt: updated, bytes: sizeOfMain(cloud, id) }
}

function rename(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.body.repository)
  if (!found.ok) return found.answer
  if (found.access.role !== 'write') return refuse(403, 'no_write', 'you can read this project but not rename it')
  const name = text(ask.body.name)
  if (name === '' || name.length > NAME_MOST) return refuse(400, 'bad_name', `a name has 1 to ${NAME_MOST} characters`)
  renameProject(cloud.state, found.project.id, name)
  return ok()
}

/** The bytes of the newest save of main. */
export function sizeOfMain(cloud: Cloud, project: string): number {
  const saves = cloud.vault.repository(project)
  const latest = saves?.branch('main')?.latest
  return latest === undefined ? 0 : saves!.size(latest)
}
