import { asList } from '../../base/json-of.ts'
import { askSite } from '../cloud/ask-site.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/vault-paths.ts'

type Protection =
  | {
      ok: true
      protected: boolean
      people: unknown[]
      badges: unknown[]
      /** Whether the person asking is among those who may push main. */
      you?: boolean
    }
  | { ok: false; error: string; code?: string }

export type ProtectionChange = 'off' | { people?: string[]; badges?: string[] }

/** Reads, or changes, who may push a project's main branch. */
export async function projectProtect(root: string, change?: ProtectionChange): Promise<Protection> {
  const repository = repoIdAt(root)
  if (!repository) return { ok: false, error: 'this project has no repository yet: push it first (`quarn push`)' }
  const address = `${keptOrigins().auth}/api/vault/protect`
  const asked = await (change === undefined
    ? askSite(`${address}?repository=${repository}`)
    : askSite(address, { body: { repository, ...changeBody(change) } }))
  if (!asked.ok) return asked
  // The next engine run must carry a token minted under the new protection.
  if (change !== undefined) forgetVaultJwt(repository)
  const { said } = asked
  return {
    ok: true,
    protected: Boolean(said.protected),
    people: asList(said.people),
    badges: asList(said.badges),
    ...(typeof said.you === 'boolean' ? { you: said.you } : {}),
  }
}

function changeBody(change: ProtectionChange): object {
  return change === 'off' ? { off: true } : { people: change.people ?? [], badges: change.badges ?? [] }
}
