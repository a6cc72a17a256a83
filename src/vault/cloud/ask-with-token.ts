import { setTimeout as wait } from 'node:timers/promises'
import { withTimeLimit } from '../../base/time-limit.ts'
import { askCloud, textOfAnswer } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { vaultHttpsBase } from './origins.ts'

/** Where the token for a question comes from, and what is said when there is none. */
export type TokenSource = { token(): Promise<string | null>; forget(): void; whyNone(): string }

export type TokenRequest = { method?: string; headers?: Record<string, string>; body?: string; timeoutMs: number }

export type VaultAnswer = { status: number; text: string }
export type TaggedAnswer = VaultAnswer & { etag: string | null }

const AT_ONCE = [0, 0]

/**
 * Asks the vault, and again with a fresh token when it says that the token is stale: `waitsMs` tells how long to wait
 * before each attempt. Throws when there is no token or no answer.
 */
export async function askWithToken(
  route: string,
  { timeoutMs, ...request }: TokenRequest,
  source: TokenSource,
  { waitsMs = AT_ONCE, stop }: { waitsMs?: readonly number[]; stop?: AbortSignal | undefined } = {},
): Promise<TaggedAnswer> {
  for (let attempt = 1; ; attempt++) {
    const waitMs = waitsMs[attempt - 1]
    if (waitMs) await wait(waitMs, undefined, stop ? { signal: stop } : {})
    const token = await source.token()
    if (token === null) throw new Error(source.whyNone())
    const headers = { ...signedHeaders(token), ...request.headers }
    const answered = await withTimeLimit(timeoutMs, stop, async signal => {
      const answer = await askCloud(vaultHttpsBase() + route, { ...request, headers, signal })
      return { status: answer.status, text: await textOfAnswer(answer), etag: answer.headers.get('etag') }
    })
    if (!isStaleAnswer(answered.status, answered.text) || attempt === waitsMs.length) return answered
    source.forget()
  }
}

/** Whether the vault refused a token because the person's rights have changed since it was made. */
export function isStaleAnswer(status: number, text = ''): boolean {
  return status === 401 && /token_stale|changed since this token was minted/.test(text)
}
