/*
 * Asks the hub to delete a project's cloud copy or to bring it back. Both go through one POST
 * helper, which gets a token, sends the request and turns the answer into a success or a refusal.
 * A token that the hub calls stale is dropped and the request sent once more.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { fieldsOf, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { askCloud, textOfAnswer, tryLater } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { keptOrigins } from './origins.ts'
import { SIGN_IN_FIRST, staleWaitMs, whyNoToken } from './vault-requests.ts'
import { forgetVaultJwt, vaultJwt } from './vault-tokens.ts'

/** Deletes a project's cloud copy, confirmed by its address; answers until when it can come back. */
export async function forgetHostedRepository(
  repository: string,
  slug: string,
): Promise<{ ok: true; restoreUntil?: number } | Refused> {
  const posted = await postUsage('forget', { repository, confirm: slug })
  if (!posted.ok) return posted
  const until = posted.said.restore_until
  // The hub counts in seconds and callers get milliseconds: 1700000000 becomes 1700000000000. The
  // key is left out when the hub gives no number.
  return { ok: true, ...(typeof until === 'number' ? { restoreUntil: until * 1000 } : {}) }
}

/** Brings a deleted cloud copy back with its history. */
export async function restoreHostedRepository(repository: string): Promise<{ ok: true } | Refused> {
  const posted = await postUsage('restore', { repository })
  return posted.ok ? { ok: true } : posted
}

async function postUsage(
  what: 'forget' | 'restore',
  body: Record<string, string>,
): Promise<{ ok: true; said: Record<string, unknown> } | Refused> {
  try {
    // The loop has no bound of its own, but its one continue needs attempt 1, so at most two
    // requests go out.
    for (let attempt = 1; ; attempt++) {
      const token = await vaultJwt()
      if (token === null) return refused(whyNot())
      const answer = await askCloud(`${keptOrigins().hub}/usage/${what}`, {
        method: 'POST',
        headers: { ...signedHeaders(token), 'content-type': 'application/json' },
        body: JSON.stringify(body),
      })
      const text = await textOfAnswer(answer)
      if (attempt === 1 && answer.status === 401 && text.includes('token_stale')) {
        // Must come before the next vaultJwt call, which could otherwise hand back the same stale
        // token.
        forgetVaultJwt()
        if (text.includes('changed since this token was minted')) await wait(staleWaitMs(text))
        continue
      }
      const said = fieldsOf(text)
      // A 200 whose body does not say ok is a refusal too.
      if (answer.ok && said.ok) return { ok: true, said }
      const code = words(said.code)
      const error =
        words(said.message) ?? words(said.error) ?? `${what} answered ${answer.status}${tryLater(answer.status)}`
      return { ok: false, error, ...(code === undefined ? {} : { code }) }
    }
  } catch (error) {
    // Network and token failures end here as refusals, so callers need no catch for them.
    return { ok: false, error: (error as Error).message }
  }
}

/** Why the account has no token: it is signed out, or the hub did not answer. */
function whyNot(): string {
  const why = whyNoToken('')
  return why === SIGN_IN_FIRST ? 'signed out' : why
}
