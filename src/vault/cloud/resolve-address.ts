import { fieldsOf, jsonOf, words } from '../../base/json-of.ts'
import { askCloud, textOfAnswer } from './ask-cloud.ts'
import { clientHeaders, signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { keptOrigins } from './origins.ts'
import { MINT_TIMEOUT_MS, mintByAddress } from './vault-tokens.ts'

/** What a project's address stands for. */
export type HostedAddress =
  | { ok: true; repository: string; slug?: string; publicLink: boolean; manages: boolean }
  | { ok: false; code: AddressMiss; error: string; restoreUntil?: number }

type AddressMiss = 'bad' | 'deleted' | 'unknown' | 'taken_down' | 'offline'

const MISS_WORDS = {
  bad: 'that does not look like a project address',
  deleted: "that link's project was deleted",
  unknown: 'no project at that address',
  taken_down: 'this project was taken down',
} as const

/** Whether a text has the form of a project's address; a repository id has it too. */
export function isProjectAddress(text: string): boolean {
  return /^[a-z0-9][a-z0-9-]{0,62}$/.test(text)
}

/** Asks the share site what an address, or a repository id, stands for. */
export async function resolveHostedAddress(given: string): Promise<HostedAddress> {
  const address = given.trim().toLowerCase()
  if (!isProjectAddress(address)) return { ok: false, code: 'bad', error: MISS_WORDS.bad }
  try {
    const credential = currentShareCredential()
    const answer = await askCloud(`${keptOrigins().share}/r/${encodeURIComponent(address)}`, {
      headers: credential === '' ? clientHeaders() : signedHeaders(credential),
      signal: AbortSignal.timeout(MINT_TIMEOUT_MS),
    })
    const text = await textOfAnswer(answer)
    // What is no JSON comes from somebody in between, whose status says nothing of the project.
    if (text !== '' && jsonOf(text) === null) return { ok: false, code: 'offline', error: noAnswer(answer.status) }
    return addressIn(answer, fieldsOf(text))
  } catch (error) {
    return { ok: false, code: 'offline', error: (error as Error).message }
  }
}

function addressIn(answer: Response, said: Record<string, unknown>): HostedAddress {
  if (answer.ok && said.ok && words(said.repository)) {
    return {
      ok: true,
      repository: String(said.repository).toLowerCase(),
      ...(said.slug ? { slug: String(said.slug) } : {}),
      publicLink: said.publicLink === true,
      manages: Boolean(said.manages),
    }
  }
  const code = missIn(answer.status, said.code)
  if (code === 'offline') {
    const error = words(said.error) ?? noAnswer(answer.status)
    return { ok: false, code, error }
  }
  const until = code === 'deleted' && typeof said.restore_until === 'number' ? said.restore_until * 1000 : undefined
  return {
    ok: false,
    code,
    error: words(said.error) ?? MISS_WORDS[code],
    ...(until === undefined ? {} : { restoreUntil: until }),
  }
}

function noAnswer(status: number): string {
  return `the vault answered ${status} without an address answer`
}

function missIn(status: number, code: unknown): AddressMiss {
  if (status === 410 || code === 'deleted') return 'deleted'
  if (status === 404 && code === 'unknown') return 'unknown'
  if (status === 400 && code === 'bad') return 'bad'
  if (status === 403 && code === 'taken_down') return 'taken_down'
  return 'offline'
}

/** The same, with the repository's token minted on the way when the hub knows the address. */
export async function resolveAndMint(given: string): Promise<HostedAddress> {
  const address = given.trim().toLowerCase()
  const minted = isProjectAddress(address) ? await mintByAddress(address) : null
  if (!minted) return resolveHostedAddress(address)
  return {
    ok: true,
    repository: String(minted.repository),
    slug: words(minted.slug) ?? address,
    publicLink: minted.publicLink === true,
    manages: false,
  }
}
