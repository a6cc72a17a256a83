import { statSync } from 'node:fs'
import { join } from 'node:path'
import { readFields } from '../../base/json-file.ts'
import { words } from '../../base/json-of.ts'
import { writePrivate } from '../../base/replace-file.ts'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { clearVaultJwt } from './token-cache.ts'

let override: string | null = null
let overrideSource: (() => string | null | undefined) | null = null
let lastPresented: string | null = null
let login: { token: string; account: string; readAt: number } | null = null

/**
 * The account's bearer credential; empty when signed out. It is read afresh at every call, and a credential other than
 * the last one ends every token made from that.
 */
export function currentShareCredential(): string {
  const credential =
    overridden() ||
    (process.env.VELLORAN_TOKEN ?? '').trim() ||
    machineLogin() ||
    (process.env.VELLORAN_SHARE_TOKEN ?? '')
  if (lastPresented !== null && lastPresented !== credential) clearVaultJwt()
  lastPresented = credential
  return credential
}

export const uploadToken = currentShareCredential

/** Sets or clears the credential that stands before every other source. */
export function setUploadToken(token: string | null): void {
  override = token
}

/** Sets a function that gives the credential at every read, for hosts that keep their own. */
export function setUploadTokenSource(source: (() => string | null | undefined) | null): void {
  overrideSource = source
}

function overridden(): string {
  if (!overrideSource) return (override ?? '').trim()
  try {
    return (overrideSource() ?? '').trim()
  } catch {
    return ''
  }
}

/** The token that the sign-in left for every program of this person on this machine. */
function machineLogin(): string {
  const file = join(getBaseDataDir(), 'cli-token.json')
  const changedAt = modifiedAt(file)
  if (login && login.readAt === changedAt) return login.token
  const read = loginIn(file)
  if (login && login.token !== read.token) clearVaultJwt()
  login = { ...read, readAt: changedAt }
  return login.token
}

const UNNAMED = 'credential '

/**
 * Names the account that is signed in, for what waits here to be sent as its own. A new sign-in of the account has the
 * same name; a credential that the sign-in did not leave here goes by its fingerprint until the cloud has said whose it is.
 */
export function accountInForce(): string {
  const credential = currentShareCredential()
  const fingerprint = loginFingerprint(credential)
  return (credential === machineLogin() && login?.account) || knownAccount(fingerprint) || UNNAMED + fingerprint
}

/** Whether whoever is signed in sends what waits for an account: anybody else would send it in their own name. */
export function sendsFor(account: string): boolean {
  const named = account.startsWith(UNNAMED) ? knownAccount(account.slice(UNNAMED.length)) : undefined
  return [account, named].includes(accountInForce())
}

function modifiedAt(file: string): number {
  try {
    return statSync(file).mtimeMs
  } catch {
    return 0
  }
}

function loginIn(file: string): { token: string; account: string } {
  const { token, userId } = readFields(file)
  return typeof token === 'string' ? { token, account: words(userId) ?? '' } : { token: '', account: '' }
}

/** Names a credential without telling it: tokens are kept under this name, so that none serves another account. */
export function loginFingerprint(credential: string = currentShareCredential()): string {
  if (credential === '') return ''
  let hash = 5381
  for (let i = 0; i < credential.length; i++) hash = (Math.imul(hash, 33) + credential.charCodeAt(i)) >>> 0
  return hash.toString(16)
}

const KEPT = 100

/** Whose a credential turned out to be, by its fingerprint; it may have come to this computer in one terminal only. */
function knownAccount(fingerprint: string): string | undefined {
  return words(readFields(accountsFile())[fingerprint])
}

export function noteAccount(fingerprint: string, account: string): void {
  if (fingerprint === '' || knownAccount(fingerprint) === account) return
  const others = Object.entries(readFields(accountsFile())).filter(([one]) => one !== fingerprint)
  try {
    const kept = [...others, [fingerprint, account]].slice(-KEPT)
    writePrivate(accountsFile(), JSON.stringify(Object.fromEntries(kept)), { flush: false })
  } catch {
    // What waits for this account then waits until the credential is there again.
  }
}

function accountsFile(): string {
  return join(getBaseDataDir(), 'credential-accounts.json')
}

export function resetForTests(): void {
  override = null
  overrideSource = null
  lastPresented = null
  login = null
}
