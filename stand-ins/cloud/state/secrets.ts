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

export function setSecret(state: CloudState, place: string, name: string, value: string, now: number): void {
  state
    .prepare('INSERT OR REPLACE INTO secrets (place, name, value, since) VALUES (?, ?, ?, ?)')
    .run(place, name, lockAway(state, value), now)
}

export function unsetSecret(state: CloudState, place: string, name: string): boolean {
  return state.prepare('DELETE FROM secrets WHERE place = ? AND name = ?').run(place, name).changes > 0
}
