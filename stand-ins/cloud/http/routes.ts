import type { Refusal } from '../../store/vault-side.ts'
import type { Cloud } from '../cloud-context.ts'
import { type Entered, enterProject } from '../project-entry.ts'
import { type Account, accountOfCredential } from '../state/accounts.ts'
import { type Answer, type Ask, refuse } from './answer.ts'

/** The services of the cloud. One listener serves them all, since no two share a route. */
export type Service = 'site' | 'api' | 'hub' | 'share' | 'vault'

export type Route = {
  service: Service
  method: string
  /** `:name` takes one segment, a last `*` all that follows. */
  path: string
  answer(cloud: Cloud, ask: Ask): Answer | Promise<Answer>
}

/** A route for everybody. */
export function open(service: Service, method: string, path: string, answer: Route['answer']): Route {
  return { service, method, path, answer }
}

/** A route that takes the account's own credential. */
export function byAccount(
  service: Service,
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask, account: Account) => Answer | Promise<Answer>,
): Route {
  return open(service, method, path, (cloud, ask) => {
    const account = accountOfCredential(cloud.state, bearer(ask) ?? '')
    return account ? answer(cloud, ask, account) : refuse(401, 'signed_out', 'sign in first')
  })
}

/** A route of the vault below a repository, which takes a scoped token that covers it. */
export function byRepository(
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask, entered: Entered) => Answer | Promise<Answer>,
): Route {
  return open('vault', method, `/v1/repositories/:id${path}`, (cloud, ask) => {
    const entry = enterProject(cloud, { token: bearer(ask), repository: ask.params.id!, purpose: 'read' })
    return entry.ok ? answer(cloud, ask, entry) : projectRefusal(entry.why)
  })
}

export function bearer(ask: Pick<Ask, 'headers'>): string | undefined {
  return /^bearer +(\S+)$/i.exec(ask.headers.authorization ?? '')?.[1]
}

/** A closed project reads as one that is not there. */
export function projectRefusal(why: Refusal): Answer {
  switch (why.kind) {
    case 'unauthenticated':
      return refuse(401, 'unauthenticated', 'not authenticated: this token is not one of ours')
    case 'token_stale':
      return refuse(401, 'token_stale', why.message ?? 'token_stale', { retry_after: why.retryAfter })
    case 'taken_down':
      return refuse(403, 'taken_down', why.message)
    case 'busy':
      return refuse(503, 'busy', why.message ?? 'the vault is busy')
    default:
      return refuse(404, 'not_found', 'no such project')
  }
}
