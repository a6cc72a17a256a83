import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse } from '../http/answer.ts'
import { bearer, open, projectRefusal, type Route } from '../http/routes.ts'
import { enterProject } from '../project-rights.ts'

export const vaultRoot: Route[] = [
  // Any answer tells that the vault can be reached.
  open('vault', 'HEAD', '/', () => ({ status: 204 })),
  open('vault', 'GET', '/v1/repositories', findRepository),
]

/** The repository at an address, told to who may open it. */
function findRepository(cloud: Cloud, ask: Ask): Answer {
  const address = ask.query.get('name')
  if (address === null) return refuse(400, 'bad_request', 'name an address')
  const entry = enterProject(cloud, { token: bearer(ask), address, purpose: 'read' })
  return entry.ok ? ok({ repository: { id: entry.project.id } }) : projectRefusal(entry.why)
}
