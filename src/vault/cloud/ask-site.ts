import { asFields, jsonOf, words } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import type { Refused } from '../../base/refused.ts'
import { askCloud, textOfAnswer, tryLater } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { keptOrigins } from './origins.ts'

type SiteCall = {
  /** Sent by POST; without one the site is only asked. */
  body?: object
  timeoutMs?: number
  /** What a person is told who is not signed in. */
  signIn?: string
  /** The same of a refusal without words of its own, and before the reason why nobody answered. */
  refused?: (status: number) => string
  unreached?: string
}

type SiteAnswer = { ok: true; said: Record<string, unknown> } | Refused

/** Asks the site or its API in the name of whoever is signed in. Anything but a yes becomes a sentence. */
export async function askSite(address: string, call: SiteCall = {}): Promise<SiteAnswer> {
  const { body, timeoutMs, signIn = 'sign in first', unreached = '' } = call
  const credential = currentShareCredential()
  if (credential === '') return { ok: false, error: signIn }
  try {
    const { ok, status, value } = await siteAnswer(address, credential, { body, timeoutMs })
    const said = asFields(value)
    if (ok && value !== null && said.ok !== false) return { ok: true, said }
    const refused =
      call.refused?.(status) ?? (status === 404 && value === null ? NOT_THERE : `the site answered ${status}`)
    return { ok: false, error: words(said.error) ?? refused + tryLater(status), code: words(said.code) }
  } catch (error) {
    return { ok: false, error: unreached + (error as Error).message.slice(0, 160) }
  }
}

/**
 * The bare answer, for who tells more of it apart: `value` is null when it was no JSON. People choose their names and
 * those of their projects themselves, so its texts are made plain. Throws when none came.
 */
export async function siteAnswer(
  address: string,
  credential: string,
  call: { method?: string; body?: unknown; timeoutMs?: number | undefined } = {},
): Promise<{ ok: boolean; status: number; value: unknown }> {
  const { body, method = body === undefined ? 'GET' : 'POST', timeoutMs = 10_000 } = call
  const answer = await askCloud(address, {
    method,
    headers: { ...signedHeaders(credential), origin: keptOrigins().auth, 'content-type': 'application/json' },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(timeoutMs),
  })
  return { ok: answer.ok, status: answer.status, value: plainDeep(jsonOf(await textOfAnswer(answer))) }
}

const NOT_THERE = 'this needs the website deployed'
