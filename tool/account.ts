import { setTimeout as sleep } from 'node:timers/promises'
import { fieldsOf, words } from '../src/base/json-of.ts'
import { type ApiAnswer, type ApiOptions, accountApi } from '../src/vault/cloud/account-api.ts'
import { isBusyStatus } from '../src/vault/cloud/ask-cloud.ts'
import { clearVaultJwt } from '../src/vault/cloud/vault-tokens.ts'
import { clearToken, keepLogin, readStored, unshelve } from './logins.ts'

type SignedIn = { ok: true; name: string; email: string } | { ok: false; error: string }

/** What the account's answer is before it is read; `message` says why there is none. */
type RawAnswer = { status?: number; text?: string; message?: string }
type Account = { ok: true; id: string; name: string; email: string } | { ok: false; error: string }

/** How long a person waits for the account's answer; the request itself has no limit. */
const ANSWER_MS = 10_000

/** Reads from the account what a command needs to go on. */
export async function readAccount(path: string, options: ApiOptions = {}): Promise<ApiAnswer> {
  const message = 'the cloud cannot be reached right now (no answer in time)'
  const silence = sleep(ANSWER_MS, { ok: false as const, error: 'unreachable', message }, { ref: false })
  return Promise.race([accountApi(path, options), silence])
}

/** Whose a credential is, by default the one in force. */
export async function accountOf(credential?: string): Promise<Account> {
  const asked = { raw: true, ...(credential && { token: credential }) }
  const answer = (await readAccount('/api/auth/get-session', asked)) as RawAnswer
  const { status = 0, text = '', message: unasked } = answer
  if (unasked) return { ok: false, error: unasked }
  const { user, message } = fieldsOf(text)
  if (user) return { ok: true, ...(user as Omit<Extract<Account, { ok: true }>, 'ok'>) }
  // A page comes from somebody in between: that tells as little of who has signed in as a cloud in trouble.
  if (isBusyStatus(status) || /^\s*</.test(text)) {
    return { ok: false, error: 'the cloud cannot answer right now: try again shortly' }
  }
  return { ok: false, error: credential ? 'the cloud does not know this key' : (words(message) ?? 'signed out') }
}

/** Makes a credential the sign-in of every program of this person on this machine, once the cloud knows it. */
export async function signInWith(credential: string): Promise<SignedIn> {
  const account = await accountOf(credential)
  if (!account.ok) return account
  const { id, name, email } = account
  keepLogin({ token: credential, name, email, userId: id })
  clearVaultJwt()
  return { ok: true, name, email }
}

/** The address of the account that is signed in on this machine; empty without one. */
export function signedInAs(): string {
  return readStored()?.email ?? ''
}

/** The tokens made from the sign-in go too: they would open its projects for a while yet. */
export function signOut(): void {
  unshelve(signedInAs())
  clearToken()
  clearVaultJwt()
}
