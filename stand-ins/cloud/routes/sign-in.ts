/*
 * Signs programs in by password, mailed code, second factor or browser ticket, and resets
 * passwords. Each sign-in route hands its proof to a check from sign-in.ts, and letIn turns the
 * outcome into a refusal, a ticket or a session. Signing out ends just the credential that the
 * request itself carries.
 */
import { createHash } from 'node:crypto'
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { bearer, byAccount, open, type Route } from '../http/routes.ts'
import {
  byBrowser,
  byCode,
  byPassword,
  bySecondFactor,
  resetPassword,
  type Shown,
  sendCode,
  session,
} from '../sign-in.ts'
import { credentialId, endCredential } from '../state/credentials.ts'

/** How programs sign in. Each way ends with a credential, or with a ticket that a second factor turns into one. */
export const signIn: Route[] = [
  open('site', 'POST', '/api/sign-in/password', (cloud, ask) =>
    letIn(cloud, ask, byPassword(cloud, text(ask.body.email), String(ask.body.password ?? ''))),
  ),
  open('site', 'POST', '/api/sign-in/send-code', (cloud, ask) => letterSent(cloud, ask, 'sign in')),
  open('site', 'POST', '/api/sign-in/code', (cloud, ask) =>
    letIn(cloud, ask, byCode(cloud, text(ask.body.email), text(ask.body.code))),
  ),
  open('site', 'POST', '/api/sign-in/second-factor', (cloud, ask) =>
    letIn(cloud, ask, bySecondFactor(cloud, text(ask.body.ticket), text(ask.body.code))),
  ),
  open('site', 'POST', '/api/sign-in/browser', (cloud, ask) =>
    letIn(cloud, ask, byBrowser(cloud, text(ask.body.ticket), challengeOf(text(ask.body.word)))),
  ),
  open('site', 'POST', '/api/new-password/send-code', (cloud, ask) => letterSent(cloud, ask, 'new password')),
  open('site', 'POST', '/api/new-password', (cloud, { body }) => {
    const reset = resetPassword(cloud, text(body.email), text(body.code), String(body.password ?? ''))
    return reset.ok ? ok() : refuse(400, reset.code, reset.error)
  }),
  byAccount('site', 'POST', '/api/sign-out', (cloud, ask, { id }) => {
    endCredential(cloud.state, id, credentialId(bearer(ask)!))
    return ok()
  }),
]

function letterSent(cloud: Cloud, ask: Ask, purpose: 'sign in' | 'new password'): Answer {
  // What sendCode returns is not looked at, so the caller gets the same ok whatever came of it.
  sendCode(cloud, purpose, text(ask.body.email))
  return ok()
}

function letIn(cloud: Cloud, ask: Ask, shown: Shown): Answer {
  if (!shown.ok) return refuse(401, shown.code, shown.error)
  // A ticket must be looked for before a session is made: at this point the second factor is still
  // owed, and the caller brings the ticket back to the second-factor route.
  if ('ticket' in shown) return ok({ secondFactor: shown.ticket })
  return ok(session(cloud, shown.account, text(ask.headers['x-velloran-client'])))
}

function challengeOf(word: string): string {
  // The caller sends the plain word and byBrowser gets its SHA-256 digest, 43 base64url characters
  // without padding.
  return createHash('sha256').update(word).digest('base64url')
}
