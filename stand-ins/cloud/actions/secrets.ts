import { isSecretName } from '../../../src/vault/rules/action-types.ts'
import type { Account } from '../accounts.ts'
import { type Cloud, now } from '../cloud-context.ts'
import type { CloudState } from '../cloud-state.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import { lockAway, unlock } from '../keys.ts'
import { actionPlace, onlyReads } from './runners.ts'
import { openRuns, tellRun } from './runs.ts'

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
  if (typeof value !== 'string' || value === '') return refuse(400, 'empty_value', 'the value is empty: nothing set')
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

/** The secrets of a place, `project/<id>` or `team/<id>`, without their values. */
function secretsOf(state: CloudState, place: string): { name: string; set_at: number }[] {
  const rows = state.prepare('SELECT name, since AS set_at FROM secrets WHERE place = ? ORDER BY name')
  return rows.all(place) as { name: string; set_at: number }[]
}

export function secretValue(state: CloudState, place: string, name: string): string | undefined {
  const value = state.prepare('SELECT value FROM secrets WHERE place = ? AND name = ?').pluck().get(place, name)
  return value === undefined ? undefined : unlock(state, value as Buffer)
}

function setSecret(
  state: CloudState,
  place: string,
  name: string,
  value: string,
  { by, at }: { by: string; at: number },
): void {
  state
    .prepare('INSERT OR REPLACE INTO secrets (place, name, value, since) VALUES (?, ?, ?, ?)')
    .run(place, name, lockAway(state, value), at)
  state
    .prepare('INSERT OR REPLACE INTO secret_hands (place, name, setter, answers) VALUES (?, ?, ?, ?)')
    .run(place, name, by, by)
}

/** Who set a secret, and who answers for its value: whoever approved a run with it since, else its setter. */
type SecretHands = { name: string; setter: string; answers: string }

/** Those of the secrets that a run is given: the project's own come before the team's. */
export function secretHands(state: CloudState, places: string[], names: string[]): SecretHands[] {
  const find = state.prepare('SELECT name, setter, answers FROM secret_hands WHERE place = ? AND name = ?')
  return names.flatMap(name => placeOf(state, places, name).map(place => find.get(place, name) as SecretHands))
}

export function answerForSecrets(state: CloudState, places: string[], names: string[], account: string): void {
  const note = state.prepare('UPDATE secret_hands SET answers = ? WHERE place = ? AND name = ?')
  for (const name of names) for (const place of placeOf(state, places, name)) note.run(account, place, name)
}

/** The first of the places that has such a secret, if any. */
function placeOf(state: CloudState, places: string[], name: string): string[] {
  const find = state.prepare('SELECT 1 FROM secret_hands WHERE place = ? AND name = ?')
  return places.filter(place => find.get(place, name)).slice(0, 1)
}

function unsetSecret(state: CloudState, place: string, name: string): boolean {
  state.prepare('DELETE FROM secret_hands WHERE place = ? AND name = ?').run(place, name)
  return state.prepare('DELETE FROM secrets WHERE place = ? AND name = ?').run(place, name).changes > 0
}
