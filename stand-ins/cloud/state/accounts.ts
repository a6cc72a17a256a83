/*
 * Keeps accounts and the credentials that stand for them in the database. Making an account either
 * finds the live one of an e-mail address or inserts a new one with a team of its own, then issues
 * a fresh credential. A credential leads back to its account through its hash, and look-ups by
 * credential, id or address turn the row into an `Account` in one place. Deletion only marks the
 * row, so these look-ups pass over it while its id stays known.
 */
import { createHash, randomBytes } from 'node:crypto'
import { type CloudState, newId } from './cloud-state.ts'
import { addMember, makeTeam } from './teams.ts'

export type Account = {
  id: string
  name: string
  email: string
  image: string | null
  verified: boolean
  /** The team that holds the account's projects when none is named. */
  ownTeam: string
  /** Why the account may push nothing more, while that is so. */
  pushRefused: string | null
  /** Facts of the plan and its usage that tests set. */
  usage: Record<string, unknown>
}

/** Makes an account, or finds the one of this e-mail address, and gives it one more credential. */
export function makeAccount(state: CloudState, name: string, email: string): { account: Account; credential: string } {
  // `immediate` takes SQLite's write lock before the look-up, so two callers with the same new
  // address cannot both find nobody and both insert. For an account that exists, `name` is
  // ignored.
  const account = state.transaction(() => accountByEmail(state, email) ?? insertAccount(state, name, email)).immediate()
  return { account, credential: newCredential(state, account.id) }
}

function newCredential(state: CloudState, account: string): string {
  // 32 random bytes give 64 hex digits. Only their hash is stored, so the caller gets the one
  // readable copy here.
  const credential = randomBytes(32).toString('hex')
  state
    .prepare('INSERT INTO credentials (hash, account, made) VALUES (?, ?, ?)')
    .run(credentialHash(credential), account, Date.now())
  return credential
}

export function accountOfCredential(state: CloudState, credential: string): Account | undefined {
  const hash = credentialHash(credential)
  const id = state.prepare('SELECT account FROM credentials WHERE hash = ?').pluck().get(hash) as string | undefined
  return id === undefined ? undefined : accountById(state, id)
}

/** A live account: a deleted one is nobody. */
export function accountById(state: CloudState, id: string): Account | undefined {
  return account(state.prepare('SELECT * FROM accounts WHERE id = ? AND deleted = 0').get(id))
}

export function accountByEmail(state: CloudState, email: string): Account | undefined {
  return account(state.prepare('SELECT * FROM accounts WHERE email = ? AND deleted = 0').get(email.trim()))
}

export function isDeletedAccount(state: CloudState, id: string): boolean {
  return state.prepare('SELECT 1 FROM accounts WHERE id = ? AND deleted = 1').get(id) !== undefined
}

export function deleteAccount(state: CloudState, id: string): void {
  state.transaction(() => {
    // The id takes the place of the address, which the row then no longer holds. Both statements
    // share a transaction, so no deleted account keeps its credentials.
    state.prepare('UPDATE accounts SET deleted = 1, email = id WHERE id = ?').run(id)
    state.prepare('DELETE FROM credentials WHERE account = ?').run(id)
  })()
}

export function setPushRefused(state: CloudState, id: string, reason: string | null): void {
  state.prepare('UPDATE accounts SET push_refused = ? WHERE id = ?').run(reason, id)
}

export function setUsage(state: CloudState, id: string, usage: Record<string, unknown>): void {
  state.prepare('UPDATE accounts SET usage = ? WHERE id = ?').run(JSON.stringify(usage), id)
}

function insertAccount(state: CloudState, name: string, email: string): Account {
  const id = newId()
  const team = makeTeam(state, `${name}'s projects`)
  state
    .prepare('INSERT INTO accounts (id, name, email, own_team) VALUES (?, ?, ?, ?)')
    .run(id, name, email.trim(), team.id)
  addMember(state, team.id, id, 'owner')
  // Read back because the insert names only four columns; the rest come from the table.
  return accountById(state, id)!
}

function credentialHash(credential: string): string {
  return createHash('sha256').update(credential).digest('hex')
}

function account(row: unknown): Account | undefined {
  if (row === undefined) return undefined
  const { id, name, email, image, verified, own_team, push_refused, usage } = row as Record<string, string | null>
  return {
    id: id!,
    name: name!,
    email: email!,
    image: image!,
    verified: Boolean(verified),
    ownTeam: own_team!,
    pushRefused: push_refused!,
    usage: JSON.parse(usage!) as Record<string, unknown>,
  }
}
