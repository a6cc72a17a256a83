import { vaultGet } from '../projects/vault-requests.ts'
import { ZERO_HASH } from './save-row.ts'

/** A branch as the vault answers it: its newest save in lower case, when it holds one. */
export type VaultBranch = { status: number; latest?: string }

/** Asks the vault for one branch by its id. Throws what the request throws. */
export async function vaultBranch(repository: string, branchId: string): Promise<VaultBranch> {
  const { status, text } = await vaultGet(repository, `branches/${branchId.toLowerCase()}`)
  const latest = status === 200 ? latestIn(text) : undefined
  return latest ? { status, latest } : { status }
}

function latestIn(text: string): string | undefined {
  try {
    const { branch } = JSON.parse(text) as { branch?: { latest?: unknown } }
    const latest = typeof branch?.latest === 'string' ? branch.latest.toLowerCase() : ''
    return latest === '' || ZERO_HASH.test(latest) ? undefined : latest
  } catch {
    return undefined
  }
}
