import { isMailAddress } from '../../src/base/mail-address.ts'
import { type CloudState, newId } from './cloud-state.ts'
import { addMember, makeTeam, takeInvitations } from './teams.ts'

export type Account = {
  id: string
  name: string
  email: string
  image: string | null
  /** Whether somebody entered a code that was sent to the address, or the cloud's own commands made the account. */
  verified: boolean
  /** The team that holds the account's projects when none is named. */
  ownTeam: string
  /** Why the account may push nothing more, while that is so. */
  pushRefused: string | null
  /** Facts of the plan and its usage that tests set. */
  usage: Record<string, unknown>
}

/** Makes an account, or finds that of this e-mail address, which the cloud takes on trust. */
export function makeAccount(state: CloudState, name: string, email: string): Account {
  if (!isMailAddress(email)) throw new Error(`${email} is no e-mail address`)
  const make = () => {
    const account = claimedBy(state, name, email)
    return account.verified ? account : proveAddress(state, account.id, name)
  }
  return state.transaction(make).immediate()
}

/** An account of an address that somebody says is theirs: it counts once they have shown that. */
export function claimedBy(state: CloudState, name: string, email: string): Account {
  const known = state.prepare('SELECT * FROM accounts WHERE email = ? AND deleted = 0').get(email.trim())
  return account(known) ?? insertAccount(state, name, email)
}

/** The address is shown to be theirs. Whoever only said so before, and had a password, is let in no more. */
export function proveAddress(state: CloudState, id: string, name?: string): Account {
  if (!accountById(state, id)!.verified) {
    for (const table of ['credentials', 'passwords', 'second_factors']) {
      state.prepare(`DELETE FROM ${table} WHERE account = ?`).run(id)
    }
    changeAccount(state, id, { name, verified: true })
  }
  return accountById(state, id)!
}

/** A live account: a deleted one is nobody. */
export function accountById(state: CloudState, id: string): Account | undefined {
  return account(state.prepare('SELECT * FROM accounts WHERE id = ? AND deleted = 0').get(id))
}

/** That of an address which its owner has shown to be theirs. */
export function accountByEmail(state: CloudState, email: string): Account | undefined {
  const find = state.prepare('SELECT * FROM accounts WHERE email = ? AND deleted = 0 AND verified')
  return account(find.get(email.trim()))
}

export function isDeletedAccount(state: CloudState, id: string): boolean {
  return state.prepare('SELECT 1 FROM accounts WHERE id = ? AND deleted = 1').get(id) !== undefined
}

export function deleteAccount(state: CloudState, id: string): void {
  state.transaction(() => {
    state.prepare('UPDATE accounts SET deleted = 1, email = id WHERE id = ?').run(id)
    state.prepare('DELETE FROM credentials WHERE account = ?').run(id)
  })()
}

export function changeAccount(
  state: CloudState,
  id: string,
  { name, email, image, verified }: Partial<Pick<Account, 'name' | 'email' | 'image'>> & { verified?: true },
): void {
  // Nobody keeps an address from its owner by saying that it is theirs.
  if (email) state.prepare('UPDATE accounts SET email = id WHERE email = ? AND id <> ? AND verified = 0').run(email, id)
  const set = state.prepare(
    `UPDATE accounts SET name = coalesce(?, name), email = coalesce(?, email), image = coalesce(?, image),
     verified = coalesce(?, verified) WHERE id = ?`,
  )
  set.run(name ?? null, email ?? null, image ?? null, verified ? 1 : null, id)
  if (verified) takeInvitations(state, id, accountById(state, id)!.email)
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
  return accountById(state, id)!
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
