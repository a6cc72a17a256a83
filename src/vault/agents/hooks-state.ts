import { randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fieldsOf } from '../../base/json-of.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { vaultHost } from '../../install/vault-host.ts'

export const HOOKS_FILE = 'agent-hooks.json'

type HooksState = {
  v: 1
  /** The secret part of the address that HTTP hooks call. */
  key: string
  /** Where the background service listens; null until it has told. */
  port: number | null
  /** The person switched the hooks off. */
  off: boolean
}

/** How this person has the agents' hooks. A file that is missing or broken is made anew, with a new key. */
export function hooksState(): HooksState {
  const read = stateIn(textOfState())
  if (read) return read
  const state: HooksState = { v: 1, key: randomBytes(24).toString('hex'), port: null, off: false }
  saveHooksState(state)
  return state
}

/** Whether the person switched the hooks off. Agents whose settings could not be changed still run them. */
export function hooksAreOff(): boolean {
  return stateIn(textOfState())?.off === true
}

export function saveHooksState(state: HooksState): void {
  mkdirSync(dirname(stateFile()), { recursive: true })
  replaceFile(stateFile(), JSON.stringify(state), { mode: 0o600 })
}

function textOfState(): string {
  try {
    if (process.platform !== 'win32' && statSync(stateFile()).mode & 0o077) chmodSync(stateFile(), 0o600)
  } catch {}
  try {
    return readFileSync(stateFile(), 'utf8')
  } catch (error) {
    // Too many open files are no reason for a new key: the agents' settings hold this one.
    if (['EMFILE', 'ENFILE'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    return ''
  }
}

function stateIn(text: string): HooksState | undefined {
  const { v, key, port, off } = fieldsOf(text)
  if (v !== 1 || typeof key !== 'string' || !/^[0-9a-f]{48}$/.test(key)) return undefined
  return { v, key, port: Number.isInteger(port) ? (port as number) : null, off: off === true }
}

function stateFile(): string {
  return join(vaultHost().userDataDir(), HOOKS_FILE)
}
