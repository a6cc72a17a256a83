import { asFields, words } from '../../base/json-of.ts'
import { tryLater } from './answered-words.ts'
import { askCloud, textOfAnswer } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { keptOrigins } from './origins.ts'
import { MINT_TIMEOUT_MS } from './vault-tokens.ts'

export type AccessSet = { ok: true } | { ok: false; error: string; code?: string }

/** Sets whether anyone with its link may open a project. */
export async function setVaultAccess(
  repository: string,
  fields: { publicLink?: boolean },
  { name }: { name?: string | undefined } = {},
): Promise<AccessSet> {
  const credential = currentShareCredential()
  if (credential === '') return { ok: false, error: 'sign in to switch this project between private and public' }
  if (!/^[0-9a-f]{32}$/.test(repository)) return { ok: false, error: 'bad repository id' }
  try {
    const answer = await askCloud(`${keptOrigins().auth}/api/vault/access`, {
      method: 'POST',
      headers: { ...signedHeaders(credential), 'content-type': 'application/json' },
      body: JSON.stringify({ repositoryId: repository, ...fields, name }),
      signal: AbortSignal.timeout(MINT_TIMEOUT_MS),
    })
    const said = asFields(JSON.parse(await textOfAnswer(answer)))
    if (answer.ok && said.ok) return { ok: true }
    const code = words(said.code)
    const error =
      words(said.error) ?? `private or public could not be confirmed (${answer.status})${tryLater(answer.status)}`
    return { ok: false, error, ...(code === undefined ? {} : { code }) }
  } catch (error) {
    return { ok: false, error: `could not reach the share service: ${(error as Error).message}` }
  }
}
