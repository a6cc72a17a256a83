import { asFields, fieldsOf } from '../../../base/json-of.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { ZERO_HASH } from '../save-row.ts'

/** A branch as the vault answers it: its newest save in lower case and that save's number, when it holds one. */
export type VaultBranch = { status: number; latest?: string; number?: number }

/** Asks the vault for one branch by its id. Throws what the request throws. */
export async function vaultBranch(repository: string, branchId: string): Promise<VaultBranch> {
  const { status, text } = await vaultGet(repository, `branches/${branchId.toLowerCase()}`)
  const { latest, number } = asFields(fieldsOf(text).branch)
  const id = status === 200 && typeof latest === 'string' ? latest.toLowerCase() : ''
  if (id === '' || ZERO_HASH.test(id)) return { status }
  return { status, latest: id, ...(typeof number === 'number' ? { number } : {}) }
}
