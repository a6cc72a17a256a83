import { asFields, asList } from '../../base/json-of.ts'
import { siteAnswer } from './ask-site.ts'
import { currentShareCredential } from './credential.ts'
import { keptOrigins } from './origins.ts'

type ResolvedAccount = { name: string; image: string | null; verified: boolean; gone?: true }

const DELETED_ACCOUNT: ResolvedAccount = { name: 'a deleted account', image: null, verified: false, gone: true }

/** Every answer so far; null for an id that the site does not know. */
const known = new Map<string, ResolvedAccount | null>()

/** Who the people behind account ids are; the site is asked once about each. */
export async function resolveAccounts(ids: readonly unknown[]): Promise<Record<string, ResolvedAccount>> {
  const wanted = [...new Set(ids.map(id => String(id).trim()))].filter(id => /^[\w-]{1,128}$/.test(id))
  const unasked = wanted.filter(id => !known.has(id))
  const credential = currentShareCredential()
  if (unasked.length > 0 && credential !== '') await ask(unasked, credential)
  return Object.fromEntries(
    wanted.flatMap(id => {
      const account = known.get(id)
      return account ? [[id, account]] : []
    }),
  )
}

/** The same under the name by which pages and tools ask who wrote something. */
export const resolveAuthors = resolveAccounts

async function ask(ids: string[], credential: string): Promise<void> {
  try {
    const { ok, value } = await siteAnswer(`${keptOrigins().auth}/api/accounts/resolve`, credential, { body: { ids } })
    if (!ok) return
    const said = asFields(value)
    const accounts = asFields(said.accounts)
    const gone = asList(said.gone)
    for (const id of ids) {
      const account = Object.hasOwn(accounts, id) ? (accounts[id] as ResolvedAccount) : undefined
      known.set(id, account ?? (gone.includes(id) ? DELETED_ACCOUNT : null))
    }
  } catch {}
}

export function resetForTests(): void {
  known.clear()
}
