import type { Account } from '../accounts.ts'
import type { Cloud } from '../cloud-context.ts'
import { accountOfCredential } from '../sign-in.ts'
import { type Answer, type Ask, refuse, type Service } from './answer.ts'

export type Route = {
  service: Service
  method: string
  /** `:name` takes one segment, a last `*` all that follows. */
  path: string
  /** The longest body that it takes, in bytes. */
  bodyMost: number
  /** Judges who asks before the body is read, which `Ask` lacks here; gives what answers, or the refusal. */
  enter(cloud: Cloud, ask: Ask): Respond | Answer
}
type Respond = (ask: Ask) => Answer | Promise<Answer>

export const BODY_USUAL = 1024 * 1024

/** A route for everybody. */
export function open(
  service: Service,
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask) => Answer | Promise<Answer>,
): Route {
  return { service, method, path, bodyMost: BODY_USUAL, enter: cloud => ask => answer(cloud, ask) }
}

/** A route that takes the account's own credential. */
export function byAccount(
  service: Service,
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask, account: Account) => Answer | Promise<Answer>,
): Route {
  const enter: Route['enter'] = (cloud, ask) => {
    const account = accountOfCredential(cloud.state, bearer(ask) ?? '')
    return account ? ask => answer(cloud, ask, account) : refuse(401, 'signed_out', 'sign in first')
  }
  return { service, method, path, bodyMost: BODY_USUAL, enter }
}

export function bearer(ask: Pick<Ask, 'headers'>): string | undefined {
  return /^bearer +(\S+)$/i.exec(ask.headers.authorization ?? '')?.[1]
}
