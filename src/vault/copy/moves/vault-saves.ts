import { asFields, asList, fieldsOf } from '../../../base/json-of.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'

/**
 * A branch's newest saves on the vault, newest first, as the vault describes them. Throws the sentence for the person
 * when it won't say.
 */
export async function vaultSaves(
  repository: string,
  branch: string,
  limit: number,
): Promise<Record<string, unknown>[]> {
  const answer = await vaultGet(repository, `history?branch=${branch}&limit=${limit}`)
  if (answer.status !== 200) throw new Error(`could not read the line's saves from the vault (${answer.status})`)
  const { items } = fieldsOf(answer.text)
  return asList(items).map(asFields)
}

/** The paths that differ between two saves on the vault, or null when it can't be read. */
export async function vaultDiff(repository: string, from: string, to: string): Promise<string[] | null> {
  const answer = await vaultGet(repository, `diff?from_signature=${from}&to_signature=${to}`).catch(() => null)
  const { changes } = fieldsOf(answer?.text ?? '')
  if (answer?.status !== 200 || !Array.isArray(changes)) return null
  return changes.map(change => String(asFields(change).path ?? '').replace(/^\/+/, '')).filter(path => path !== '')
}
