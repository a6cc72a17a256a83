import type { Refusal, VaultRepository } from '../../store/vault-side.ts'
import type { Cloud } from '../cloud-context.ts'
import { type Entered, enterProject, staleness, tokenHolder } from '../project-rights.ts'
import { type Account, accountOfCredential } from '../state/accounts.ts'
import { type Access, accessOf, type Project, projectById } from '../state/projects.ts'
import { type Answer, type Ask, refuse, type Service, text } from './answer.ts'

export type Route = {
  service: Service
  method: string
  /** `:name` takes one segment, a last `*` all that follows. */
  path: string
  /** The longest body that it takes, in bytes. */
  bodyMost: number
  /** Judges who asks before the body is read, which `Ask` lacks here; gives what answers, or the refusal. */
  enter(cloud: Cloud, ask: Ask): Respond | Answer
}
type Respond = (ask: Ask) => Answer | Promise<Answer>

const BODY_USUAL = 1024 * 1024

/** A route for everybody. */
export function open(
  service: Service,
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask) => Answer | Promise<Answer>,
): Route {
  return { service, method, path, bodyMost: BODY_USUAL, enter: cloud => ask => answer(cloud, ask) }
}

/** A route that takes the account's own credential. */
export function byAccount(
  service: Service,
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask, account: Account) => Answer | Promise<Answer>,
): Route {
  const enter: Route['enter'] = (cloud, ask) => {
    const account = accountOfCredential(cloud.state, bearer(ask) ?? '')
    return account ? ask => answer(cloud, ask, account) : refuse(401, 'signed_out', 'sign in first')
  }
  return { service, method, path, bodyMost: BODY_USUAL, enter }
}

/** A route of the vault below a repository, which takes a scoped token that covers it. */
export function byRepository(
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask, entered: Entered) => Answer | Promise<Answer>,
  bodyMost = BODY_USUAL,
): Route {
  const enter: Route['enter'] = (cloud, ask) => {
    const entry = enterProject(cloud, { token: bearer(ask), repository: ask.params.id!, purpose: 'read' })
    if (!entry.ok) return projectRefusal(entry.why)
    const isRuns = entry.token.kind === 'repository' && entry.token.run !== undefined
    if (isRuns && method !== 'GET') return refuse(403, 'no_access', "a run's token pushes its save and nothing else")
    return ask => answer(cloud, ask, entry)
  }
  return { service: 'vault', method, path: `/v1/repositories/:id${path}`, bodyMost, enter }
}

/** A route of the hub that takes the token of the whole account. */
export function byAccountToken(
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask, account: Account) => Answer | Promise<Answer>,
): Route {
  const enter: Route['enter'] = (cloud, ask) => {
    const holder = tokenHolder(cloud, bearer(ask))
    if (!holder.ok) return projectRefusal(holder.why)
    if (holder.token.kind !== 'account') return refuse(403, 'no_access', 'this token opens one project only')
    const stale = staleness(cloud, holder.token)
    return stale ? projectRefusal(stale) : ask => answer(cloud, ask, holder.account)
  }
  return { service: 'hub', method, path, bodyMost: BODY_USUAL, enter }
}

export function bearer(ask: Pick<Ask, 'headers'>): string | undefined {
  return /^bearer +(\S+)$/i.exec(ask.headers.authorization ?? '')?.[1]
}

/** The project that a person names on the site, when they may know of it. */
export function projectFor(
  cloud: Cloud,
  account: Account,
  id: unknown,
): { ok: true; project: Project; access: Access } | { ok: false; answer: Answer } {
  const project = projectById(cloud.state, text(id).toLowerCase())
  const access = project && accessOf(cloud.state, project, account)
  if (!project || !access?.reads || project.deletedAt !== null) {
    return { ok: false, answer: refuse(404, 'not_found', 'no such project, or you are not on it') }
  }
  return { ok: true, project, access }
}

/** The saves of a project that a person names on the site; one that was taken down shows none. */
export function savesFor(
  cloud: Cloud,
  account: Account,
  id: unknown,
): { ok: true; project: Project; saves: VaultRepository } | { ok: false; answer: Answer } {
  const found = projectFor(cloud, account, id)
  if (!found.ok) return found
  const { project } = found
  if (project.takenDown !== null) return { ok: false, answer: refuse(403, 'taken_down', project.takenDown) }
  return { ok: true, project, saves: cloud.vault.create(project.id) }
}

/** A closed project reads as one that is not there. */
export function projectRefusal(why: Refusal): Answer {
  switch (why.kind) {
    case 'unauthenticated':
      return refuse(401, 'unauthenticated', 'not authenticated: sign in first')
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
