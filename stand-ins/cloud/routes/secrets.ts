/*
 * Lists, sets and unsets the named secrets of one place for an account. Each handler first asks
 * actionPlace for that place; a result with a status in it is already the answer and goes straight
 * back. Changing anything also needs place.changes. Answers here carry names but not values, and a
 * newly set secret is announced to the offered runs that need it.
 */
import { isSecretName } from '../../../src/vault/rules/action-fields.ts'
import { tellRun } from '../actions/runs-in-turn.ts'
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { openRuns } from '../state/runs.ts'
import { secretsOf, setSecret, unsetSecret } from '../state/secrets.ts'
import { actionPlace, onlyReads } from './action-places.ts'

export const secrets: Route[] = [
  byAccount('api', 'GET', '/api/secrets', listSecrets),
  byAccount('api', 'POST', '/api/secrets/set', set),
  byAccount('api', 'POST', '/api/secrets/unset', unset),
]

/** Their names. A value leaves the cloud only with a run that needs it. */
function listSecrets(cloud: Cloud, ask: Ask, account: Account): Answer {
  const place = actionPlace(cloud, ask, account)
  return 'status' in place ? place : ok({ secrets: secretsOf(cloud.state, place.key) })
}

function set(cloud: Cloud, ask: Ask, account: Account): Answer {
  const place = actionPlace(cloud, ask, account)
  if ('status' in place) return place
  const name = text(ask.body.name)
  const { value } = ask.body
  if (!place.changes) return onlyReads()
  if (!isSecretName(name)) return refuse(400, 'bad_name', 'a secret is named in capitals, digits and underscores')
  // The type is checked as well as emptiness, so a number such as 5 is refused instead of being
  // stored, while a single space passes.
  if (typeof value !== 'string' || value === '') return refuse(400, 'empty_value', 'the value is empty: nothing set')
  // Every refusal comes earlier, so a refused request leaves the stored secret as it was.
  setSecret(cloud.state, place.key, name, value, { by: account.id, at: now(cloud) })
  // The machines that could not take a run for want of it hear of it again.
  for (const run of openRuns(cloud.state))
    if (run.state === 'offered' && run.def.needs.secrets.includes(name)) tellRun(cloud, run)
  return ok({ name })
}

function unset(cloud: Cloud, ask: Ask, account: Account): Answer {
  const place = actionPlace(cloud, ask, account)
  if ('status' in place) return place
  if (!place.changes) return onlyReads()
  const name = text(ask.body.name)
  return unsetSecret(cloud.state, place.key, name) ? ok({ name }) : refuse(404, 'not_found', `no secret ${name} is set`)
}
