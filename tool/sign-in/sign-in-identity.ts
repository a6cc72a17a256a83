import { join } from 'node:path'
import { readFields } from '../../src/base/json-file.ts'
import { words } from '../../src/base/json-of.ts'
import { getBaseDataDir } from '../../src/install/base-data-folder.ts'
import { loginFingerprint } from '../../src/vault/cloud/credential.ts'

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
  const login = readFields(join(getBaseDataDir(), 'cli-token.json'))
  const credential = given || words(login.token) || (env.VELLORAN_SHARE_TOKEN ?? '')
  const isStored = credential !== '' && credential === login.token
  // A new key of the same account is the same sign-in.
  const account = (isStored && words(login.userId)) || loginFingerprint(credential)
  const server = (env.VELLORAN_AUTH_ORIGIN ?? '').trim().replace(/\/+$/, '')
  const name = credential === '' ? 'nobody' : (isStored && words(login.email)) || 'a sign-in key of the environment'
  return {
    identity: `${account}@${server}`,
    source: credential === '' ? 'none' : isStored && !given ? 'stored' : 'environment',
    words: server ? `${name} at ${server}` : name,
  }
}
