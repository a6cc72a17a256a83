import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, expect, vi } from 'vitest'
import { readServiceFile, runsService } from '../../src/vault/service-calls/ask-service.ts'
import { tempFolder } from './temp-folder.ts'

export const HOUSE = resolve(fileURLToPath(import.meta.url), '../../..')

export type Person = { name: string; home: string; userData: string; env: Record<string, string> }

const people: { name: string; userData: string }[] = []
afterAll(async () => {
  for (const { name, userData } of people) await leavesNoService(name, userData)
})

/** Fails a test file that ends without the background service that it started for somebody. */
async function leavesNoService(name: string, userData: string): Promise<void> {
  const pid = readServiceFile(userData)?.pid
  if (pid === undefined) return
  // One that was killed may need a moment.
  await vi
    .waitFor(() => expect(runsService(pid)).not.toBe(true), 120_000)
    .catch(() => {
      process.kill(pid, 'SIGKILL')
      throw new Error(`${name}'s background service was left running`)
    })
}

/** A person with a home and a data folder of their own; `env` makes a process theirs. */
export function newPerson(name: string): Person {
  const home = tempFolder(`home-${name}`)
  const userData = join(home, '.local', 'share', 'velloran')
  mkdirSync(userData, { recursive: true })
  people.push({ name, userData })
  const env = {
    HOME: home,
    USERPROFILE: home,
    XDG_DATA_HOME: join(home, '.local', 'share'),
    APPDATA: join(home, '.local', 'share'),
    XDG_RUNTIME_DIR: home,
    VELLORAN_USER_DATA: userData,
    VELLORAN_SAVE_AS: `${name} <${name.toLowerCase()}@example.com>`,
    VELLORAN_KELM_DIR: join(HOUSE, 'bin'),
    // The daemon that the tool starts for this person soon leaves again.
    VELLORAN_KELM_DAEMON_IDLE_MS: '30000',
  }
  return { name, home, userData, env }
}

/** Makes the test's own process this person's. Call it before the first import that reads the environment. */
export function become(person: Person): void {
  Object.assign(process.env, person.env)
}
