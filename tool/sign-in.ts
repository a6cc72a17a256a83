import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { getBaseDataDir } from '../src/install/base-data-folder.ts'
import { accountApi } from '../src/vault/cloud/account-api.ts'
import { writePrivate } from '../src/vault/cloud/private-files.ts'

export type SignedIn = { ok: true; name: string; email: string } | { ok: false; error: string }

/** Makes a credential the sign-in of every program of this person on this machine, once the cloud knows it. */
export async function signInWith(credential: string): Promise<SignedIn> {
  const session = (await accountApi('/api/auth/get-session', { token: credential })) as {
    ok?: boolean
    message?: string
    user?: { id: string; name: string; email: string }
  }
  if (!session.user) return { ok: false, error: session.message ?? 'the cloud does not know this key' }
  const { id, name, email } = session.user
  writePrivate(loginFile(), `${JSON.stringify({ token: credential, name, email, userId: id }, null, 2)}\n`)
  return { ok: true, name, email }
}

export function signOut(): void {
  rmSync(loginFile(), { force: true })
}

function loginFile(): string {
  return join(getBaseDataDir(), 'cli-token.json')
}
