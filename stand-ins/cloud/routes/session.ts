/*
 * Answers with the user fields of the account behind the credential, telling verified under the
 * name emailVerified.
 */
import { ok } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'

/** Who the credential belongs to. */
export const session: Route[] = [
  byAccount('api', 'GET', '/api/auth/get-session', (_cloud, _ask, { id, name, email, image, verified }) => {
    return ok({ user: { id, name, email, image, emailVerified: verified } })
  }),
]
