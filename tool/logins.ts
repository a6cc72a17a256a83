import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '../src/base/file-lock.ts'
import { readJsonOr } from '../src/base/json-file.ts'
import { asFields, recordsWith, words } from '../src/base/json-of.ts'
import { privateDir, writePrivate } from '../src/base/replace-file.ts'
import { getBaseDataDir } from '../src/install/base-data-folder.ts'
import { loginFingerprint } from '../src/vault/cloud/credential.ts'

/** A sign-in as this machine keeps it. */
type Login = { token: string; email: string; name: string; userId: string; look?: Record<string, unknown> }

/** The sign-in of every program of this person on this machine. */
export function readStored(): Login | undefined {
  return loginIn(readJsonOr<unknown>(currentFile(), null))
}

/** All that were not forgotten, the current one first. */
export function storedLogins(): Login[] {
  const current = readStored()
  const others = shelf().filter(({ email }) => !current || !isSame(email, current.email))
  const look = current && lookOf(current.email)
  return current ? [{ ...current, ...(look && { look }) }, ...others] : others
}

export function findLogin(email: string): Login | undefined {
  return storedLogins().find(login => isSame(login.email, email))
}

/** Makes a sign-in the current one. Others stay on the shelf, from which the person takes them again. */
export function keepLogin(login: Login): void {
  changeShelf(() => {
    const look = login.look ?? lookOf(login.email)
    const others = storedLogins().filter(other => !isSame(other.email, login.email))
    return [{ ...login, ...(look && { look }) }, ...others]
  })
  const { look: _, ...current } = login
  writePrivate(currentFile(), `${JSON.stringify(current, null, 2)}\n`)
}

export function unshelve(email: string): void {
  changeShelf(logins => logins.filter(login => !isSame(login.email, email)))
}

export function clearToken(): void {
  rmSync(currentFile(), { force: true })
}

/** What the person sees a login by, such as its colour. */
export function setLook(email: string, look: Record<string, unknown>): boolean {
  const login = findLogin(email)
  if (!login) return false
  changeShelf(logins => [{ ...login, look }, ...logins.filter(other => !isSame(other.email, email))])
  return true
}

/** Whom a process works as, and where: for others to compare, without its secret. */
type SignInIdentity = {
  /** Account and server. */
  identity: string
  /** Whether it is the sign-in that every program of this person has, or one that the environment gives. */
  source: 'stored' | 'environment' | 'none'
  /** The same for people. */
  words: string
}

/** The sign-in of a process that was started with this environment, as it stands now. */
export function signInIdentity(env: NodeJS.ProcessEnv): SignInIdentity {
  const given = (env.VELLORAN_TOKEN ?? '').trim()
  const login = readStored()
  const credential = given || login?.token || (env.VELLORAN_SHARE_TOKEN ?? '')
  const stored = credential === login?.token ? login : undefined
  // A new key of the same account is the same sign-in.
  const account = stored?.userId || loginFingerprint(credential)
  const server = (env.VELLORAN_AUTH_ORIGIN ?? '').trim().replace(/\/+$/, '')
  const name = credential === '' ? 'nobody' : stored?.email || 'a sign-in key of the environment'
  return {
    identity: `${account}@${server}`,
    source: credential === '' ? 'none' : stored && !given ? 'stored' : 'environment',
    words: server ? `${name} at ${server}` : name,
  }
}

function lookOf(email: string): Login['look'] {
  return shelf().find(login => isSame(login.email, email))?.look
}

function changeShelf(change: (logins: Login[]) => Login[]): void {
  privateDir(getBaseDataDir())
  withFileLock(shelfFile(), () => {
    const before = shelf()
    const logins = change(before)
    if (logins.length + before.length === 0) return
    writePrivate(shelfFile(), `${JSON.stringify({ v: 1, logins }, null, 2)}\n`)
  })
}

function shelf(): Login[] {
  const { logins } = asFields(readJsonOr<unknown>(shelfFile(), null))
  return recordsWith<Login>(logins, 'token', 'email').flatMap(login => loginIn(login) ?? [])
}

function loginIn(value: unknown): Login | undefined {
  const { token, email, name, userId, look } = asFields(value)
  if (typeof token !== 'string' || token === '') return undefined
  const kept = { token, email: words(email) ?? '', name: words(name) ?? '', userId: words(userId) ?? '' }
  return { ...kept, ...(look !== undefined && { look: asFields(look) }) }
}

function isSame(one: string, other: string): boolean {
  return one.trim().toLowerCase() === other.trim().toLowerCase()
}

function currentFile(): string {
  return join(getBaseDataDir(), 'cli-token.json')
}

function shelfFile(): string {
  return join(getBaseDataDir(), 'cli-logins.json')
}
