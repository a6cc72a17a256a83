import { asFields, fieldsOf, words } from '../../../base/json-of.ts'
import { answeredWords } from '../../cloud/answered-words.ts'
import { SIGN_IN_FIRST, vaultGet } from '../../cloud/vault-requests.ts'

/** Asks the vault for a branch by its name; no `id` when it has none. Throws "sign in first". */
export async function branchNamed(
  repository: string,
  name: string,
): Promise<{ ok: true; id: string | undefined } | { ok: false; error: string }> {
  try {
    const { status, text } = await vaultGet(repository, `branches?name=${encodeURIComponent(name)}`)
    if (status !== 200 && status !== 404) return { ok: false, error: answeredWords({ status, text }) }
    return { ok: true, id: status === 200 ? words(asFields(fieldsOf(text).branch).id) : undefined }
  } catch (error) {
    const { message } = error as Error
    if (message === SIGN_IN_FIRST) throw error
    return { ok: false, error: message }
  }
}
