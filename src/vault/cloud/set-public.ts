import { isId } from '../../base/ids.ts'
import { askSite } from './ask-site.ts'
import { keptOrigins } from './origins.ts'
import { NOT_ADMIN, WHO_GIVES_LINKS } from './share-links.ts'
import { MINT_TIMEOUT_MS } from './vault-tokens.ts'

type AccessSet = { ok: true } | { ok: false; error: string; code?: string }

/** Sets whether anyone with its link may open a project. */
export async function setVaultAccess(
  repository: string,
  fields: { publicLink?: boolean },
  { name }: { name?: string | undefined } = {},
): Promise<AccessSet> {
  if (!isId(repository)) return { ok: false, error: 'bad repository id' }
  const set = await askSite(`${keptOrigins().auth}/api/vault/access`, {
    body: { repositoryId: repository, ...fields, name },
    timeoutMs: MINT_TIMEOUT_MS,
    signIn: 'sign in to switch this project between private and public',
    refused: status => `private or public could not be confirmed (${status})`,
    unreached: 'could not reach the share service: ',
  })
  return !set.ok && set.code === NOT_ADMIN && fields.publicLink ? { ...set, error: WHO_GIVES_LINKS } : set
}
