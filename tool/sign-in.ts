/*
 * Checks a credential with the cloud and keeps it in one login file in the base data folder, which
 * signing out removes. Failures that the cloud reports come back as values with `ok: false`, so
 * callers look at `ok` before they read a name.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { getBaseDataDir } from '../src/install/base-data-folder.ts'
import { accountApi } from '../src/vault/cloud/account-api.ts'
import { writePrivate } from '../src/vault/cloud/private-files.ts'

export type SignedIn = { ok: true; name: string; email: string } | { ok: false; error: string }

type Account = { ok: true; id: string; name: string; email: string } | { ok: false; error: string }

/** Whose a credential is, by default the one in force. */
export async function accountOf(credential?: string): Promise<Account> {
  const said = (await accountApi('/api/auth/get-session', credential ? { token: credential } : {})) as {
    error?: string
    message?: string
    user?: { id: string; name: string; email: string }
  }
  if (said.user) return { ok: true, ...said.user }
  // Told apart from an unknown key, since being offline says nothing about the key.
  if (said.error === 'unreachable') return { ok: false, error: `the cloud cannot be reached (${said.message})` }
  return { ok: false, error: credential ? 'the cloud does not know this key' : (said.message ?? 'signed out') }
}

/** Makes a credential the sign-in of every program of this person on this machine, once the cloud knows it. */
export async function signInWith(credential: string): Promise<SignedIn> {
  // Asked before anything is written: a key that is refused leaves an earlier login as it was.
  const account = await accountOf(credential)
  if (!account.ok) return account
  const { id, name, email } = account
  writePrivate(loginFile(), `${JSON.stringify({ token: credential, name, email, userId: id }, null, 2)}\n`)
  return { ok: true, name, email }
}

/**
 * With `force` a missing file is no error, so signing out twice is fine.
 */
export function signOut(): void {
  rmSync(loginFile(), { force: true })
}

function loginFile(): string {
  return join(getBaseDataDir(), 'cli-token.json')
}
