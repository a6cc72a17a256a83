import { randomBytes } from 'node:crypto'
import type { Refusal } from '../store/frames.ts'
import { type Account, accountById } from './accounts.ts'
import { type Cloud, now } from './cloud-context.ts'
import type { CloudState } from './cloud-state.ts'
import { type Answer, type Ask, ok, refuse, text, texts } from './http/answer.ts'
import { BODY_USUAL, bearer, byAccount, type Route } from './http/routes.ts'
import { seal, sealHolds, withOwnKey } from './keys.ts'
import { type Access, accessOf, type Project, projectAt, projectById } from './projects.ts'
import { credentialId, credentialsOf } from './sign-in.ts'
import { badgeOf } from './teams.ts'
import type { VaultRepository, Visit } from './vault-types.ts'

/** What a scoped token opens: the whole account, one repository with those linked into it, or one team's board. */
type TokenScope =
  | { kind: 'account' }
  | { kind: 'repository'; repository: string; also: string[]; run?: RunScope }
  | { kind: 'board'; board: string }

/** An action's run pushes one save, to its own branch, while its machine holds the lease. */
type RunScope = { number: number; lease: string }

type Token = TokenScope & {
  /** The account it was minted for. */
  sub: string
  /** The sign-in that it was minted for, by its credential's id; a run's token has none. */
  by?: string
  /** The team that owns the repository, or whose board it is. */
  team?: string
  /** The access number of each repository when it was minted. */
  scopes: Record<string, number>
  iat: number
  exp: number
  jti: string
}

export const tokenMinting: Route[] = [byAccount('hub', 'POST', '/token/scoped', mint)]

type SignedIn = Account & { by: string }

function mint(cloud: Cloud, ask: Ask, account: Account): Answer {
  const { repository, address, team, also } = ask.body
  const who: SignedIn = { ...account, by: credentialId(bearer(ask)!) }
  if (typeof team === 'string') return mintBoard(cloud, who, team)
  if (typeof address === 'string') return mintProject(cloud, who, projectAt(cloud.state, address.trim()), [], true)
  // A broken id must not open the whole account.
  if (typeof repository !== 'string') return refuse(400, 'bad_request', 'say what the token is for')
  if (repository.trim() === '') return minted(cloud, who, { kind: 'account' }, [])
  return mintProject(cloud, who, projectById(cloud.state, text(repository).toLowerCase()), texts(also), false)
}

function mintBoard(cloud: Cloud, account: SignedIn, team: string): Answer {
  const badge = badgeOf(cloud.state, team, account.id)
  if (badge === undefined || badge === 'visitor') {
    return refuse(
      403,
      'board_closed',
      "your badge on this project's team does not open its board (a visitor reads no posts)",
    )
  }
  return minted(cloud, account, { kind: 'board', board: team }, [], team)
}

function mintProject(
  cloud: Cloud,
  account: SignedIn,
  project: Project | undefined,
  also: string[],
  byAddress: boolean,
): Answer {
  const refused = !project || project.deletedAt !== null || !accessOf(cloud.state, project, account).reads
  if (refused) return refuse(403, 'no_access', 'you have no access to this project, or it is not in the cloud')
  if (project.takenDown !== null) return refuse(403, 'taken_down', project.takenDown)
  const linked = linkedProjects(cloud, account, project, also)
  const scope: TokenScope = { kind: 'repository', repository: project.id, also: linked.map(({ id }) => id) }
  const found = { repository: project.id, slug: project.address, publicLink: project.publicLink }
  return minted(cloud, account, scope, [project, ...linked], project.team, byAddress ? found : {})
}

/** The projects that a token opens beside its own: those asked for and those linked, as far as the person may read them. */
function linkedProjects(cloud: Cloud, account: Account, project: Project, also: string[]): Project[] {
  const seen = new Set([project.id])
  const open: Project[] = []
  const waiting = [...also, ...linksOf(cloud, project.id)]
  for (let id = waiting.shift(); id !== undefined; id = waiting.shift()) {
    const linked = projectById(cloud.state, id.toLowerCase())
    if (!linked || seen.has(linked.id)) continue
    seen.add(linked.id)
    if (linked.deletedAt !== null || linked.takenDown !== null) continue
    if (!accessOf(cloud.state, linked, account).reads) continue
    open.push(linked)
    waiting.push(...linksOf(cloud, linked.id))
  }
  return open
}

function linksOf(cloud: Cloud, project: string): string[] {
  const saves = cloud.vault.repository(project)
  if (!saves) return []
  const newest = saves
    .branches()
    .flatMap(branch => (branch.latest === undefined || branch.deleted ? [] : [branch.latest]))
  return newest.flatMap(save => saves.links(save).map(link => link.project))
}

const LIFE_S = 3600

function minted(
  cloud: Cloud,
  { id, by }: SignedIn,
  scope: TokenScope,
  projects: Project[],
  team?: string,
  more: Record<string, unknown> = {},
): Answer {
  const { tokenLifeS, tokensWithoutTeam } = cloud.switches
  const iat = Math.floor(now(cloud) / 1000)
  const exp = iat + (tokenLifeS ?? LIFE_S)
  const scopes = Object.fromEntries(projects.map(project => [project.id, project.scope]))
  const ofTeam = team === undefined || tokensWithoutTeam ? {} : { team }
  const token = signToken(cloud.state, { ...scope, sub: id, by, ...ofTeam, scopes, iat, exp })
  return ok({ token, expiresAt: exp, ...more })
}

/** A seal as text; the cloud's own key follows. */
const SEAL_LENGTH = 43

/** Signs a token. Its end, `exp`, is in seconds, as its readers expect. */
export function signToken(state: CloudState, token: Omit<Token, 'jti'>): string {
  const head = part({ alg: 'HS256', typ: 'JWT' })
  const body = part({ ...token, jti: randomBytes(9).toString('base64url') })
  return withOwnKey(state, `${head}.${body}.${seal(state, 'token', `${head}.${body}`).toString('base64url')}`)
}

/** The token as it was signed here, or undefined. Whether it is still in force is not judged. */
export function readToken(state: CloudState, text: string): Token | undefined {
  const [head, body, sign, ...more] = text.split('.')
  if (head === undefined || body === undefined || sign === undefined || more.length > 0) return undefined
  if (!sealHolds(state, 'token', `${head}.${body}`, sign.slice(0, SEAL_LENGTH))) return undefined
  return JSON.parse(Buffer.from(body, 'base64url').toString('utf8')) as Token
}

function part(value: unknown): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url')
}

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
  if (token.exp * 1000 <= now(cloud) || isSignedOut(cloud, token)) {
    return { kind: 'token_stale', message: 'token_stale: this token has ended' }
  }
  const scope = project && token.scopes[project.id]
  return scope === undefined || scope === project?.scope ? undefined : changedSince(0)
}

/** Whether somebody ended the sign-in behind a token, as that of a lost computer. */
export function isSignedOut({ state }: Cloud, { sub, by }: Token): boolean {
  return by !== undefined && !credentialsOf(state, sub).some(({ id }) => id === by)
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
