import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { AUTHOR_DOMAIN, authorAccountId } from '../base/author-line.ts'
import { readFields } from '../base/json-file.ts'
import { isMailAddress } from '../base/mail-address.ts'
import { getBaseDataDir } from './base-data-folder.ts'

const ACCOUNT_ID = /^[A-Za-z0-9_-]{1,128}$/

type Login = { name?: unknown; email?: unknown; userId?: unknown; serverName?: unknown }

/** The author line of this user's saves: a name and, when signed in, the account's author address. */
export function commitIdentity(): string {
  const given = saveAs()
  if (given !== '') {
    const account = authorAccountId(given)
    if (account) return authorLine(given.slice(0, given.indexOf('<')), account)
    return authorName(given.replace(/<[^>]*>/g, ' '))
  }
  const login = signedIn()
  return authorLine(nameOfLogin(login), login.userId)
}

/** The same, for those who ask who they are. */
export function whoAmI(): string {
  return commitIdentity()
}

/** "Ann Lee <account@domain>", or the name alone without an account id. */
export function authorLine(name: unknown, accountId?: unknown): string {
  const known = typeof accountId === 'string' && ACCOUNT_ID.test(accountId)
  return known ? `${authorName(name)} <${accountId}@${AUTHOR_DOMAIN}>` : authorName(name)
}

/** A name without anything that could pass for an address or end the line; "someone" when nothing is left. */
export function authorName(text: unknown): string {
  return cleanName(text) || 'someone'
}

/** The signed-in account's e-mail address, in a list of one, or none. */
export function myAddresses(): string[] {
  if (process.env.VELLORAN_SAVE_AS) return []
  const email = String(signedIn().email ?? '')
    .trim()
    .toLowerCase()
  return isMailAddress(email) ? [email] : []
}

/** Whether a save's author line is this user's. A save without an author counts as one's own. */
export function isMineAuthor(author: string | null | undefined, me: string, addresses: string[] = []): boolean {
  const theirs = (author ?? '').trim().toLowerCase()
  const mine = me.trim().toLowerCase()
  if (theirs === '') return true
  if (mine === '') return false
  const theirAddress = bracketed(theirs)
  const myAddress = bracketed(mine)
  if (theirAddress && addresses.some(address => address.trim().toLowerCase() === theirAddress)) return true
  if (theirAddress && myAddress) return theirAddress === myAddress
  const name = leadingName(theirs)
  if (name !== '' && name === leadingName(mine)) return true
  const domain = /[^\s<>@]+(@[^\s<>@]+)$/.exec(mine)?.[1]
  return domain !== undefined && theirs.endsWith(domain)
}

/** The ids of the person an author line names: one from its address, else from its name and the whole line. */
export function identityIds(author: string): string[] {
  const line = author.trim().toLowerCase()
  if (line === '') return []
  const address = /<([^>]+)>/.exec(line)?.[1]
  if (address !== undefined) return [idOf(`email:${address}`)]
  const name = line.split(/[<@]/, 1)[0]!.trim()
  return [...(name ? [idOf(`name:${name}`)] : []), ...(line.includes('@') ? [idOf(`id:${line}`)] : [])]
}

export function idOfMaker(author: string): string | undefined {
  return identityIds(author)[0]
}

/** Every id under which this user's versions are known. */
export function myIdentityIds(): string[] {
  const lines = [commitIdentity(), ...myAddresses().map(address => `<${address}>`)]
  return [...new Set(lines.flatMap(identityIds))]
}

export function isMineId(id: string | null | undefined, ids: string[] = myIdentityIds()): boolean {
  return !!id && ids.includes(id)
}

function leadingName(line: string): string {
  return line.split(/[<@]/, 1)[0]!.trim()
}

function bracketed(line: string): string | undefined {
  return /<([^<>]+@[^<>]+)>/.exec(line)?.[1]?.trim()
}

function cleanName(text: unknown): string {
  return String(text ?? '')
    .replace(/[<>@\r\n]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 80)
    .trimEnd()
}

function saveAs(): string {
  return (process.env.VELLORAN_SAVE_AS ?? '').replace(/[\r\n]+/g, ' ').trim()
}

function signedIn(): Login {
  return readRecord('cli-token.json')
}

function nameOfLogin(login: Login): string {
  const own = cleanName(login.name)
  if (own !== '' || typeof login.email !== 'string' || login.email === '') return own
  const email = login.email.toLowerCase()
  const logins = Object.values((readRecord('cli-logins.json').logins ?? {}) as Record<string, Login | null>)
  const known = logins.find(kept => typeof kept?.email === 'string' && kept.email.toLowerCase() === email)
  return cleanName(known?.serverName) || cleanName(known?.name)
}

function readRecord(name: string): Record<string, unknown> {
  return readFields(join(getBaseDataDir(), name))
}

function idOf(seed: string): string {
  return createHash('sha256').update(seed).digest('hex').slice(0, 16)
}
