import { isId } from '../../base/ids.ts'
import { fieldsOf, words } from '../../base/json-of.ts'
import { fetchFromCloud, isWebPage } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { mintComputer } from './computer-hash.ts'
import { currentShareCredential, loginFingerprint, noteAccount } from './credential.ts'
import { keptOrigins } from './origins.ts'
import { clearVaultJwt, dropTokens, keepMinted, keepRefusal, keptRefusal, keptToken } from './token-cache.ts'
import { refusedByFloor } from './update-required.ts'

export { clearVaultJwt }

/** How long a token, address or access request may take. */
export const MINT_TIMEOUT_MS = 8000
const USUAL_LIFE_MS = 600_000
const ACCOUNT = ''
const TEAM_ID = /^[A-Za-z0-9_-]{1,64}$/

type MintBody = Record<string, unknown>

/** A credential with its fingerprint, taken together, so that what it brings is kept for nobody else. */
type Login = { credential: string; name: string }

/** The fingerprint of the credential that the hub refused when it was last asked. */
let refusedLogin: string | null = null
/** The fingerprint of the credential that the hub knew when it was last asked, whatever it gave to it. */
let knownLogin: string | null = null
const minting = new Map<string, Promise<string | null>>()

/** The token for a repository, or for the whole account when no 32-hex id is given; null when none can be had. */
export function vaultJwt(repository?: string | null): Promise<string | null> {
  return scopedVaultJwt(scopeOf(repository))
}

/** The token for a team's board. */
export async function boardJwt(team: string): Promise<string | null> {
  return TEAM_ID.test(team) ? scopedVaultJwt(`board:${team}`, { team }) : null
}

/** The token kept or minted for one scope. */
export async function scopedVaultJwt(key: string, body: MintBody = { repository: key }): Promise<string | null> {
  const login = loginNow()
  const token = await keptOrMinted(key, body, login)
  const now = loginNow()
  return now.name === login.name ? token : keptOrMinted(key, body, now)
}

async function keptOrMinted(key: string, body: MintBody, login: Login): Promise<string | null> {
  if (login.credential === '') return null
  const kept = keptToken(key, login.name)
  if (kept !== null || keptRefusal(key, login.name)) return kept
  return mintShared(key, body, login)
}

/** A token that covers a repository and those linked into it; never kept. */
export async function vaultJwtAlso(repository: string, also: string[]): Promise<string | null> {
  const { credential } = loginNow()
  if (credential === '' || !isId(repository)) return null
  const answer = await askHub({ repository, also }, credential)
  return answer?.ok ? ((await mintedIn(answer, Date.now()))?.jwt ?? null) : null
}

/** A fresh token whatever is kept, for a run that outlives its own. */
async function remintVaultJwt(repository?: string | null, also: string[] = []): Promise<string | null> {
  const key = scopeOf(repository)
  if (key !== ACCOUNT && also.length > 0) return vaultJwtAlso(key, also)
  const login = loginNow()
  return login.credential === '' ? null : mintShared(key, { repository: key }, login)
}

/** Mints successors for a run that was begun now; none once somebody else is signed in, as the run is not theirs. */
export function successorsFor(repository?: string | null, also: string[] = []): () => Promise<string | null> {
  const { name } = loginNow()
  return async () => (loginNow().name === name ? remintVaultJwt(repository, also) : null)
}

/** Drops the token of a scope, and the account-wide one, here and in the shared file. */
export function forgetVaultJwt(key?: string | null): void {
  dropTokens(key ? [ACCOUNT, key] : [ACCOUNT])
}

export function forgetBoardJwt(team: string): void {
  forgetVaultJwt(`board:${team}`)
}

/** Whether the hub refused the credential now in force when it was last asked. */
export function signInRefused(): boolean {
  const { credential, name } = loginNow()
  return credential !== '' && refusedLogin === name
}

/** Whether the hub has known the credential now in force. */
export function signInKnown(): boolean {
  const { credential, name } = loginNow()
  return credential !== '' && knownLogin === name && refusedLogin !== name
}

/** Whether the credential mints now; null when that is not known. */
export async function checkSignIn(): Promise<boolean | null> {
  const login = loginNow()
  if (login.credential === '') return null
  const token = await mintShared(ACCOUNT, { repository: ACCOUNT }, login)
  if (token !== null) return true
  return signInRefused() ? false : null
}

/** Whether the hub lately refused a scope to this credential, other than for a take-down. */
export function mintRefused(key: string): boolean {
  const refusal = keptRefusal(key, loginNow().name)
  return refusal !== null && refusal.takenDown === undefined
}

/** The words with which the hub lately said that a project was taken down. */
export function mintTakenDown(key: string): string | null {
  return keptRefusal(key, loginNow().name)?.takenDown ?? null
}

/** The repository found by its address, with its token minted and kept on the way; null when the hub does not say. */
export async function mintByAddress(address: string): Promise<Record<string, unknown> | null> {
  const login = loginNow()
  if (login.credential === '') return null
  const begun = Date.now()
  const answer = await askHub({ address }, login.credential)
  const minted = answer?.ok ? await mintedIn(answer, begun) : null
  const repository = String(minted?.said.repository ?? '').toLowerCase()
  if (!minted || !isId(repository)) return null
  if (isInForce(login)) keepMinted(repository, minted, login.name)
  return { ...minted.said, repository }
}

/** One request serves everybody who asks for the same scope meanwhile. */
function mintShared(key: string, body: MintBody, login: Login): Promise<string | null> {
  const flight = `${login.name}:${key}`
  const shared = minting.get(flight)
  if (shared) return shared
  const mint = mintScopedJwt(key, body, login).finally(() => minting.delete(flight))
  minting.set(flight, mint)
  return mint
}

async function mintScopedJwt(key: string, body: MintBody, login: Login): Promise<string | null> {
  const begun = Date.now()
  const answer = await askHub(body, login.credential)
  // A hub in trouble refuses for a moment what it knows again soon, and must not be believed for days.
  if (answer?.status !== 401 && refusedLogin === login.name) refusedLogin = null
  if (!answer) return null
  if (answer.ok || answer.status === 403) knownLogin = login.name
  if (answer.ok) {
    const minted = await mintedIn(answer, begun)
    const account = minted && words(tokenPayload(minted.jwt).sub)
    if (account) noteAccount(login.name, account)
    if (minted && isInForce(login)) keepMinted(key, minted, login.name)
    return minted?.jwt ?? null
  }
  const said = fieldsOf(await answer.text().catch(() => ''))
  if (!isInForce(login)) return null
  if (answer.status === 401) refusedLogin = login.name
  if (answer.status === 403) keepRefusal(key, login.name, begun, takenDownIn(said))
  return null
}

function takenDownIn(said: Record<string, unknown>): string | undefined {
  return said.code === 'taken_down' ? (words(said.error) ?? 'this project was taken down') : undefined
}

/** Asks the hub for a token; null when it does not answer or takes no client this old. */
async function askHub(body: MintBody, credential: string): Promise<Response | null> {
  try {
    const answer = await fetchFromCloud(`${keptOrigins().hub}/token/scoped`, {
      method: 'POST',
      headers: { ...signedHeaders(credential), 'content-type': 'application/json' },
      body: JSON.stringify('team' in body ? body : { ...body, ...(await mintComputer()) }),
      signal: AbortSignal.timeout(MINT_TIMEOUT_MS),
    })
    return isWebPage(answer) || (await refusedByFloor(answer)) ? null : answer
  } catch {
    return null
  }
}

type Minted = { jwt: string; expiresAt: number; said: Record<string, unknown> }

async function mintedIn(answer: Response, begun: number): Promise<Minted | null> {
  const said = fieldsOf(await answer.text().catch(() => ''))
  const jwt = words(said.token)
  if (!said.ok || !jwt) return null
  // It ends by the hub's clock, and this computer's may be hours away from that.
  const hubsNow = Date.parse(answer.headers.get('date') ?? '') || begun
  const lifeMs = typeof said.expiresAt === 'number' ? said.expiresAt * 1000 - hubsNow : USUAL_LIFE_MS
  return { jwt, expiresAt: begun + lifeMs, said }
}

/** What a token says of itself; nobody has checked it here. */
export function tokenPayload(token: string): Record<string, unknown> {
  return fieldsOf(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString('utf8'))
}

function scopeOf(repository: string | null | undefined): string {
  return isId(repository) ? repository : ACCOUNT
}

function loginNow(): Login {
  const credential = currentShareCredential()
  return { credential, name: loginFingerprint(credential) }
}

function isInForce(login: Login): boolean {
  return loginNow().name === login.name
}

export function resetForTests(): void {
  refusedLogin = null
  knownLogin = null
  minting.clear()
}
