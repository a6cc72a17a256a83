// The sign-in module: keeps this person's logins. The application loads it at run time from beside `share-cli`.

import { asFields, words } from '../src/base/json-of.ts'
import type { Login } from '../src/handlers/sign-in-module.ts'
import { accountApi } from '../src/vault/cloud/account-api.ts'
import { currentShareCredential } from '../src/vault/cloud/credential.ts'
import { clearToken, findLogin, keepLogin, readStored, storedLogins, unshelve } from './logins.ts'
import { askSignIn, SignInError } from './window-sign-in/password-sign-in.ts'

export { clearToken, findLogin, readStored, setLook, unshelve } from './logins.ts'
export { loginInBrowser, openInBrowser } from './window-sign-in/browser-sign-in.ts'
export { signInCode, signInPassword } from './window-sign-in/password-sign-in.ts'

export const loadToken = (): Login | undefined => readStored()

/** Who is signed in: at once where this machine knows it, else as the site says. */
export async function status(): Promise<Record<string, unknown>> {
  const credential = currentShareCredential()
  if (credential === '') return { signedIn: false }
  const stored = readStored()
  if (stored?.token === credential) {
    const { email, name, userId } = stored
    return { signedIn: true, email, name, userId }
  }
  const { id, name, email } = asFields(asFields(await accountApi('/api/auth/get-session')).user)
  return { signedIn: true, email, name, userId: id }
}

/** For the page: what opens the accounts stays here. */
export function listLogins(): object[] {
  const current = readStored()?.email
  return storedLogins().map(({ token: _, ...login }) => ({ ...login, current: login.email === current }))
}

/** Learns whether the current sign-in was ended elsewhere, and how its account is called now. */
export async function refreshSession(): Promise<{ revoked?: boolean }> {
  const login = readStored()
  if (!login) return {}
  const said = asFields(await accountApi('/api/auth/get-session', { token: login.token }))
  if (said.status === 401) {
    unshelve(login.email)
    clearToken()
    return { revoked: true }
  }
  const { name, email } = asFields(said.user)
  const now = { ...login, name: words(name) ?? login.name, email: words(email) ?? login.email }
  if (now.name !== login.name || now.email !== login.email) {
    unshelve(login.email)
    keepLogin(now)
  }
  return { revoked: false }
}

export async function switchTo(email: string): Promise<Record<string, unknown>> {
  const login = findLogin(email)
  if (!login) throw new SignInError('no stored login by that address')
  const { status } = asFields(await accountApi('/api/auth/get-session', { token: login.token }))
  if (status === 401) {
    unshelve(email)
    throw new SignInError('that sign-in has ended: sign in to it again', 'signed_out', 401)
  }
  keepLogin(login)
  return { email: login.email, name: login.name }
}

export const endSession = (token: string) => askSignIn('/api/sign-out', {}, { token })
export const requestCode = (given: { email: string }) => askSignIn('/api/sign-in/send-code', given)
export const requestPasswordReset = (given: { email: string }) => askSignIn('/api/new-password/send-code', given)
export const resetPassword = (given: { email: string; code: string; password: string }) =>
  askSignIn('/api/new-password', given)

export async function setName({ name }: { name: string }): Promise<void> {
  await changeMine('/api/auth/update-user', { name })
  await refreshSession()
}

/** The site sends a letter to the new address, which counts once the person has opened its link. */
export async function changeEmail({ newEmail }: { newEmail: string }): Promise<Record<string, unknown>> {
  const { sent } = await changeMine('/api/auth/change-email', { newEmail })
  return { sent }
}

async function changeMine(path: string, body: object): Promise<Record<string, unknown>> {
  const said = asFields(await accountApi(path, { method: 'POST', body }))
  if (said.ok === true) return said
  const { message, code, error, status } = said
  const why = words(message) ?? 'the site did not do it'
  throw new SignInError(why, words(code) ?? words(error), typeof status === 'number' ? status : undefined)
}
