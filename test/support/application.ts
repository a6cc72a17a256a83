import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, vi } from 'vitest'
import { HOUSE, type Person } from './person.ts'
import { ended, killAll, type Ran } from './quarn.ts'

const PROGRAM = join(HOUSE, 'bin', 'velloran.cjs')
const SOON_MS = 60_000

export type Application = {
  process: ChildProcess
  ended: Promise<Ran>
  /** What it has noted in this run. */
  log(): string
  /** Waits for words in its log, or for so many times that they stand there. */
  logged(words: string | RegExp, times?: number): Promise<void>
}

const running = new Set<ChildProcess>()
afterAll(async () => {
  for (const child of running) {
    if (child.exitCode !== null || child.signalCode !== null) continue
    killAll(child)
    await once(child, 'close')
  }
})

/** No background service, which would outlive the test, and no cloud. */
const ALONE = {
  VELLORAN_SERVICE_AUTOSTART: '0',
  VELLORAN_AUTH_ORIGIN: 'http://127.0.0.1:9',
  VELLORAN_HUB_ORIGIN: 'http://127.0.0.1:9',
}

/** Starts the built application for somebody, in a browser that nobody sees. It serves the page of this computer. */
export function startApplication(
  person: Person,
  words: string[] = [],
  env: Record<string, string> = {},
  program = PROGRAM,
): Application {
  const child = spawn(process.execPath, [program, ...words], {
    cwd: person.home,
    env: { ...process.env, ...person.env, ...ALONE, VELLORAN_UNSEEN: '1', VELLORAN_LOCAL_UI: '1', ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: true,
  })
  running.add(child)
  const log = () => {
    const file = join(person.userData, 'main.log')
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  }
  return {
    process: child,
    ended: ended(child),
    log,
    logged: (words, times = 1) =>
      vi.waitFor(() => expect(log().split(words).length > times, `${words} in\n${log()}`).toBe(true), SOON_MS),
  }
}
