import { createHash, randomBytes } from 'node:crypto'
import type { CloudState } from './cloud-state.ts'

/** A machine that its person switched on for a place, `project/<id>` or `team/<id>`. */
type Runner = { machine: string; name: string; account: string; since: number }

/** People see the id where a machine has no name. */
export function isMachineId(text: string): boolean {
  return /^[\w-]{8,64}$/.test(text)
}

export function runnersOf(state: CloudState, place: string): Runner[] {
  const rows = state.prepare('SELECT machine, name, account, since FROM runners WHERE place = ? ORDER BY since')
  return rows.all(place) as Runner[]
}

export function keepRunner(state: CloudState, place: string, runner: Runner): void {
  state
    .prepare(
      `INSERT INTO runners (place, machine, name, account, since) VALUES (@place, @machine, @name, @account, @since)
       ON CONFLICT (place, machine) DO UPDATE SET name = @name, account = @account`,
    )
    .run({ place, ...runner })
}

export function dropRunner(state: CloudState, place: string, machine: string): void {
  state.prepare('DELETE FROM runners WHERE place = ? AND machine = ?').run(place, machine)
}

/** A code with which one machine that has no application is switched on, once. */
export function makeEnrollCode(state: CloudState, account: string): string {
  const code = randomBytes(9).toString('hex')
  state.prepare('INSERT INTO enroll_codes (hash, account) VALUES (?, ?)').run(hashOf(code), account)
  return code
}

export function useEnrollCode(state: CloudState, account: string, code: string): boolean {
  const used = state.prepare('DELETE FROM enroll_codes WHERE hash = ? AND account = ?').run(hashOf(code), account)
  return used.changes > 0
}

function hashOf(code: string): string {
  return createHash('sha256').update(code.trim().toLowerCase()).digest('hex')
}
