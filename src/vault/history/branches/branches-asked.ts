import { isRecent } from '../../../base/recent.ts'
import { pathKey } from '../../../install/path-key.ts'
import type { VaultAnswer } from '../../cloud/ask-with-token.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'

const EARLY_MS = 30_000

/** Reads of the vault's branch list that a clone started before its copy was ready, by the copy's path key. */
export const branchesAsked = new Map<string, { at: number; got: Promise<VaultAnswer> }>()

/** Asks for the vault's branches now, for the first branch list of a copy that is still arriving. */
export function askBranchesEarly(root: string, repoId: string): void {
  const key = pathKey(root)
  const asked = { at: Date.now(), got: vaultGet(repoId, 'branches') as Promise<VaultAnswer> }
  branchesAsked.set(key, asked)
  asked.got.catch(() => {
    if (branchesAsked.get(key) === asked) branchesAsked.delete(key)
  })
}

/** The vault's branch list, from the early read when there is a young one. Status 0 when it cannot be asked. */
export async function vaultBranches(root: string, repoId: string): Promise<VaultAnswer> {
  const key = pathKey(root)
  const early = branchesAsked.get(key)
  branchesAsked.delete(key)
  try {
    return await (early && isRecent(early.at, EARLY_MS) ? early.got : vaultGet(repoId, 'branches'))
  } catch {
    return { status: 0, text: '' }
  }
}
