/*
 * Answers the account page's requests about profile, password, second factor, sessions, keys and
 * usage, as a table of routes. Most handlers receive the cloud, the request and the account it was
 * made for, and read or change `cloud.state` through the neighbouring modules. Refusals are
 * returned as answers with a code, not thrown. Password changes share newPassword, and ending a
 * session or a key shares `ended`.
 */
import { isMailAddress } from '../../src/base/mail-address.ts'
import {
  type Account,
  accountByEmail,
  accountById,
  changeAccount,
  deleteAccount,
  isDeletedAccount,
} from './accounts.ts'
import { type Cloud, now } from './cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text, texts } from './http/answer.ts'
import { bearer, byAccount, open, type Route } from './http/routes.ts'
import { hasPassword, passwordHolds, passwordRefusal, setPassword } from './passwords.ts'
import { projectsOf } from './projects.ts'
import { sizeOfMain } from './saves.ts'
import { byAccountToken } from './scoped-tokens.ts'
import {
  dropSecondFactor,
  hasSecondFactor,
  newSecondFactor,
  newSpareCodes,
  secondFactorHolds,
} from './second-factor.ts'
import { credentialId, credentialsOf, endCredential, newCredential, verifyAddress } from './sign-in.ts'
import { isInvited, takeInvitations, teamsOf } from './teams.ts'

type Respond = (cloud: Cloud, ask: Ask, account: Account) => Answer
const get = (path: string, answer: Respond) => byAccount('api', 'GET', path, answer)
const post = (path: string, answer: Respond) => byAccount('api', 'POST', path, answer)

/** What people see and change on their account page. */
export const accountPage: Route[] = [
  get('/api/auth/get-session', (cloud, _, { id, name, email, image, verified }) => {
    const twoFactorEnabled = hasSecondFactor(cloud.state, id)
    // Reading the session also writes: a verified account joins the teams that have invited its
    // address since. An unverified one must not, since its address is only claimed.
    if (verified && isInvited(cloud.state, email)) takeInvitations(cloud.state, id, email)
    return ok({ user: { id, name, email, image, emailVerified: verified, twoFactorEnabled } })
  }),
  post('/api/auth/update-user', (cloud, { body }, { id }) => {
    // An empty text becomes undefined, for which changeAccount keeps the stored value. So a name
    // or image can be replaced here, but not cleared.
    changeAccount(cloud.state, id, { name: text(body.name) || undefined, image: text(body.image) || undefined })
    return ok()
  }),
  post('/api/auth/change-email', changeEmail),
  post('/api/auth/send-verification-email', (cloud, _, account) => {
    verifyAddress(cloud, account, account.email)
    return ok({ sent: account.email })
  }),

  post('/api/auth/change-password', (cloud, { body }, { id }) => {
    // A missing new password becomes the empty string and still goes through passwordRefusal;
    // unlike the route below, this one never passes null.
    return newPassword(cloud, id, body.currentPassword, String(body.newPassword ?? ''))
  }),
  get('/api/me/password', (cloud, _, { id }) => ok({ set: hasPassword(cloud.state, id) })),
  post('/api/me/password', (cloud, { body }, { id }) => {
    // A missing or null password stays null, which newPassword takes as setting none. Without this
    // test, String would turn null into the text 'null'.
    return newPassword(cloud, id, body.currentPassword, body.password == null ? null : String(body.password))
  }),

  post('/api/auth/two-factor/enable', (cloud, { body }, { id, email }) => {
    // An account without a password has nothing to confirm with, so it is asked for none.
    if (hasPassword(cloud.state, id) && !passwordHolds(cloud.state, id, String(body.password ?? ''))) return WRONG
    // This comes before newSecondFactor, so an account that has a second factor keeps its present
    // secret.
    if (hasSecondFactor(cloud.state, id)) return refuse(400, 'is_on', 'two-step sign-in is on already')
    const secret = newSecondFactor(cloud.state, id)
    const totpURI = `otpauth://totp/Velloran:${encodeURIComponent(email)}?secret=${secret}&issuer=Velloran`
    return ok({ totpURI, backupCodes: newSpareCodes(cloud.state, id) })
  }),
  post('/api/auth/two-factor/verify-totp', (cloud, { body }, { id }) => {
    if (secondFactorHolds(cloud.state, id, text(body.code), now(cloud))) return ok()
    return refuse(400, 'wrong_code', 'that code is wrong')
  }),
  post('/api/auth/two-factor/disable', (cloud, _, { id }) => {
    dropSecondFactor(cloud.state, id)
    return ok()
  }),
  post('/api/auth/two-factor/generate-backup-codes', (cloud, _, { id }) => {
    if (!hasSecondFactor(cloud.state, id)) return refuse(400, 'is_off', 'two-step sign-in is off')
    return ok({ backupCodes: newSpareCodes(cloud.state, id) })
  }),

  get('/api/auth/list-sessions', (cloud, ask, { id }) => {
    // The request's own bearer token is turned into an id comparable with those listed, which
    // marks the session that is asking.
    const current = credentialId(bearer(ask)!)
    const sessions = credentialsOf(cloud.state, id).filter(({ kind }) => kind === 'session')
    return ok({
      sessions: sessions.map(({ id, label, made }) => ({ id, client: label, made, current: id === current })),
    })
  }),
  post('/api/auth/revoke-session', (cloud, { body }, { id }) => ended(cloud, id, text(body.id))),
  post('/api/auth/revoke-other-sessions', (cloud, ask, { id }) => {
    const current = credentialId(bearer(ask)!)
    for (const other of credentialsOf(cloud.state, id)) {
      // Keys stay valid here: only credentials of kind 'session' are ended, and the asking one is
      // spared.
      if (other.kind === 'session' && other.id !== current) endCredential(cloud.state, id, other.id)
    }
    return ok()
  }),

  post('/api/auth/api-key/create', (cloud, { body }, { id }) => {
    const key = newCredential(cloud.state, id, { kind: 'key', label: text(body.name) || 'a key' })
    // The answer carries the key itself, while the list route gives only its id, name and time.
    return ok({ id: credentialId(key), key })
  }),
  get('/api/auth/api-key/list', (cloud, _, { id }) => {
    const keys = credentialsOf(cloud.state, id).filter(({ kind }) => kind === 'key')
    return ok({ apiKeys: keys.map(({ id, label, made }) => ({ id, name: label, made })) })
  }),
  post('/api/auth/api-key/delete', (cloud, { body }, { id }) => ended(cloud, id, text(body.id))),

  get('/api/account/summary', (cloud, _, { id, name, email }) => {
    return ok({ name, email, teams: teamsOf(cloud.state, id).length, projects: projectsOf(cloud.state, id).own.length })
  }),
  post('/api/account/delete', (cloud, _, { id }) => {
    // The account's row stays, marked as deleted, and its e-mail is overwritten with its id. That
    // frees the address for a new account and lets `resolve` still report the id as gone.
    deleteAccount(cloud.state, id)
    cloud.bells.review()
    return ok()
  }),

  byAccount('site', 'POST', '/api/accounts/resolve', resolve),
  byAccountToken('GET', '/usage/mine', readUsage),
  // The search service counts its own use, which nobody reads here.
  open('api', 'POST', '/api/usage', (_, ask) => ok({ usageAccepted: typeof ask.body.usage === 'string' })),

  // This cloud has none of these, and says so in the form that their pages read.
  get('/api/me/connections', () => ok({ connections: [] })),
  get('/api/keys', () => ok({ keys: [] })),
  get('/api/webhooks', () => ok({ webhooks: [] })),
  get('/api/apps', () => ok({ apps: [] })),
  ...['/api/billing/checkout', '/api/billing/portal', '/api/vault/move'].map(path =>
    post(path, () => refuse(400, 'not_here', 'a cloud on your own computer costs nothing and lies in no region')),
  ),
]

/**
 * Handlers above use this constant only when a request comes, by which time the module has
 * finished loading.
 */
const WRONG = refuse(400, 'wrong_password', 'that is not your password')

function newPassword(cloud: Cloud, id: string, current: unknown, password: string | null): Answer {
  // The current password is checked before the new one is judged, so a wrong one gets WRONG
  // whatever the new one is like.
  if (hasPassword(cloud.state, id) && !passwordHolds(cloud.state, id, String(current ?? ''))) return WRONG
  const refusal = password === null ? undefined : passwordRefusal(password)
  if (refusal) return refuse(400, refusal.code, refusal.error)
  setPassword(cloud.state, id, password)
  return ok()
}

function changeEmail(cloud: Cloud, { body }: Ask, account: Account): Answer {
  const email = text(body.newEmail)
  if (!isMailAddress(email)) return refuse(400, 'bad_request', 'that is no e-mail address')
  // accountByEmail finds only live accounts with a verified address, so one that somebody merely
  // claimed does not count as taken.
  if (accountByEmail(cloud.state, email)) return refuse(400, 'taken', 'that address belongs to an account')
  // The account itself is not changed here; the new address is only handed to verifyAddress.
  verifyAddress(cloud, account, email)
  return ok({ sent: email })
}

/**
 * The account goes along with the id, and a falsy result from endCredential becomes a 404.
 */
function ended(cloud: Cloud, account: string, id: string): Answer {
  return endCredential(cloud.state, account, id) ? ok() : refuse(404, 'not_found', 'there is none of this id')
}

/** Who the people behind account ids are. */
function resolve(cloud: Cloud, ask: Ask): Answer {
  const ids = texts(ask.body.ids)
  // Ids without a live account drop out here. Of a live, a deleted and an unknown id, the first
  // lands in `accounts`, the second in `gone` and the third in neither.
  const accounts = ids.flatMap(id => accountById(cloud.state, id) ?? [])
  return ok({
    accounts: Object.fromEntries(accounts.map(({ id, name, image, verified }) => [id, { name, image, verified }])),
    gone: ids.filter(id => isDeletedAccount(cloud.state, id)),
  })
}

/**
 * 1,073,741,824 bytes; the limit of 100 below comes to 107,374,182,400.
 */
const GIB = 1024 ** 3

/** What the account has and may do. The facts that tests set stand over those counted here. */
function readUsage(cloud: Cloud, _ask: Ask, account: Account): Answer {
  // Only the account's own projects count, and both the total and repository_count are derived
  // from this list, so they agree with it.
  const projects = projectsOf(cloud.state, account.id).own.map(({ id, displayName }) => {
    return { id, name: displayName, deleted: false, bytes_stored: sizeOfMain(cloud, id) }
  })
  // Null means that pushing is allowed; any text forbids it and is sent as the reason.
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
