import type { Refusal, VaultRepository, Visit } from '../store/vault-side.ts'
import { type Cloud, now } from './cloud-context.ts'
import { type Account, accountById } from './state/accounts.ts'
import { type Access, accessOf, type Project, projectAt, projectById } from './state/projects.ts'
import { readToken, type Token } from './state/tokens.ts'

export type Entered = {
  ok: true
  token: Token
  account: Account
  project: Project
  access: Access
  saves: VaultRepository
}

/** Whether the holder of a scoped token may read a project, or push to it. */
export function enterProject(cloud: Cloud, visit: Visit): Entered | { ok: false; why: Refusal } {
  const holder = tokenHolder(cloud, visit.token)
  if (!holder.ok) return holder
  const { token, account } = holder
  const project =
    visit.repository !== undefined
      ? projectById(cloud.state, visit.repository.toLowerCase())
      : projectAt(cloud.state, visit.address ?? '')
  const named = project?.id ?? visit.repository?.toLowerCase()
  if (named !== undefined && !covers(token, named)) return refused({ kind: 'no_access' })
  if (!project) return refused({ kind: 'unknown' })
  if (project.deletedAt !== null) return refused({ kind: 'deleted' })
  const access = accessOf(cloud.state, project, account)
  if (!access.reads) return refused({ kind: 'unknown' })
  if (project.takenDown !== null) return refused({ kind: 'taken_down', message: project.takenDown })
  const stale = staleness(cloud, token, project)
  if (stale) return refused(stale)
  if (visit.purpose === 'push' && access.role !== 'write') return refused({ kind: 'no_access' })
  // A repository is made before its project is listed, so that it is always there.
  return { ok: true, token, account, project, access, saves: cloud.vault.create(project.id) }
}

/** Whose token this is, when it was made here and its account still stands. */
export function tokenHolder(
  cloud: Cloud,
  text: string | undefined,
): { ok: true; token: Token; account: Account } | { ok: false; why: Refusal } {
  const token = text === undefined ? undefined : readToken(cloud.state, text)
  const account = token && accountById(cloud.state, token.sub)
  return account ? { ok: true, token, account } : refused({ kind: 'unauthenticated' })
}

/** Why a token is out of date, or undefined. */
export function staleness(cloud: Cloud, token: Token, project?: Project): Refusal | undefined {
  const forced = cloud.switches.staleTokens
  if (forced.times > 0) {
    forced.times--
    return forced.changed ? changedSince(forced.retryAfterS) : { kind: 'token_stale' }
  }
  if (token.exp * 1000 <= now(cloud)) return { kind: 'token_stale', message: 'token_stale: this token has ended' }
  const scope = project && token.scopes[project.id]
  return scope === undefined || scope === project?.scope ? undefined : changedSince(0)
}

function changedSince(retryAfterS: number | null): Refusal {
  const message = "token_stale: the project's access changed since this token was minted"
  return { kind: 'token_stale', message, ...(retryAfterS !== null && { retryAfter: retryAfterS }) }
}

/** Whether a token was made for this project, or for one that links it. */
export function covers(token: Token, project: string): boolean {
  if (token.kind === 'repository') return token.repository === project || token.also.includes(project)
  return token.kind === 'account'
}

function refused(why: Refusal): { ok: false; why: Refusal } {
  return { ok: false, why }
}
