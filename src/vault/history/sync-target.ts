import { repoIdAt } from '../engine/vault-paths.ts'
import { readPosition } from './position.ts'
import { vaultBranch } from './read-branches.ts'
import { saveSignature } from './save-named.ts'

/** The save a sync must be pinned to; none when it is the vault's newest of the branch, which a plain sync brings. */
export async function pinOf(root: string, save: string): Promise<string | undefined> {
  const repository = repoIdAt(root)
  if (!repository) return save
  try {
    const branch = (await readPosition(root))?.branchId
    if (!branch) return save
    const [signature, onVault] = await Promise.all([saveSignature(root, save), vaultBranch(repository, branch)])
    return signature && signature === onVault.latest ? undefined : save
  } catch {
    return save
  }
}
