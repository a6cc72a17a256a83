import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok } from '../http/answer.ts'
import { byAccountToken, open, type Route } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { projectsOf } from '../state/projects.ts'
import { sizeOfMain } from './project-list.ts'

export const usage: Route[] = [
  byAccountToken('GET', '/usage/mine', readUsage),
  // The search service counts its own use, which nobody reads here.
  open('api', 'POST', '/api/usage', (_, ask) => ok({ usageAccepted: typeof ask.body.usage === 'string' })),
]

const GIB = 1024 ** 3

/** What the account has and may do. The facts that tests set stand over those counted here. */
function readUsage(cloud: Cloud, _ask: Ask, account: Account): Answer {
  const projects = projectsOf(cloud.state, account.id).own.map(({ id, displayName }) => {
    return { id, name: displayName, deleted: false, bytes_stored: sizeOfMain(cloud, id) }
  })
  const allow = account.pushRefused === null
  return ok({
    subscribed: false,
    tier: 'free',
    bytes_logical: projects.reduce((sum, project) => sum + project.bytes_stored, 0),
    limit_bytes: 100 * GIB,
    repository_count: projects.length,
    projects,
    push: allow ? { allow } : { allow, reason: account.pushRefused },
    ...account.usage,
  })
}
