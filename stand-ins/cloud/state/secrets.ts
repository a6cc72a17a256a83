import type { CloudState } from './cloud-state.ts'
import { lockAway, unlock } from './seal.ts'

/** The secrets of a place, `project/<id>` or `team/<id>`, without their values. */
export function secretsOf(state: CloudState, place: string): { name: string; set_at: number }[] {
  const rows = state.prepare('SELECT name, since AS set_at FROM secrets WHERE place = ? ORDER BY name')
  return rows.all(place) as { name: string; set_at: number }[]
}

export function secretValue(state: CloudState, place: string, name: string): string | undefined {
  const value = state.prepare('SELECT value FROM secrets WHERE place = ? AND name = ?').pluck().get(place, name)
  return value === undefined ? undefined : unlock(state, value as Buffer)
}

export function setSecret(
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

export function unsetSecret(state: CloudState, place: string, name: string): boolean {
  state.prepare('DELETE FROM secret_hands WHERE place = ? AND name = ?').run(place, name)
  return state.prepare('DELETE FROM secrets WHERE place = ? AND name = ?').run(place, name).changes > 0
}
