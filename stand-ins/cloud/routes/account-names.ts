/*
 * Answers a site request with the name, image and verified mark of the accounts found for the
 * given ids, and lists ids of deleted accounts apart.
 */
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, texts } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import { accountById, isDeletedAccount } from '../state/accounts.ts'

export const accountNames: Route[] = [byAccount('site', 'POST', '/api/accounts/resolve', resolve)]

/** Who the people behind account ids are. */
function resolve(cloud: Cloud, ask: Ask): Answer {
  const ids = texts(ask.body.ids)
  // An id without an account becomes an empty list, which flatMap drops.
  const accounts = ids.flatMap(id => accountById(cloud.state, id) ?? [])
  return ok({
    accounts: Object.fromEntries(accounts.map(({ id, name, image, verified }) => [id, { name, image, verified }])),
    gone: ids.filter(id => isDeletedAccount(cloud.state, id)),
  })
}
