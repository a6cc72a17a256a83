import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect, vi } from 'vitest'
import { HOUSE, type Person } from './person.ts'
import { personAtWindow, type SeenPage } from './person-at-window.ts'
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

/** Somebody before Velloran's window. */
export type AtVelloran = Person & {
  page: SeenPage
  /** Waits for a box of the application's, and presses its button. */
  answer(words: string, button: string): Promise<void>
  /** Makes the folder a project that the first start offers, with its first save. */
  keepHistory(): Promise<void>
  /** Ends the application, and the background service that it leaves for the time when nobody looks. */
  close(): Promise<void>
}

/** Starts the application for somebody, with their cloud and a background service, and waits for its window. */
export async function openVelloran(person: Person): Promise<AtVelloran> {
  const application = startApplication(person, [], { VELLORAN_SERVICE_AUTOSTART: '1', ...person.env })
  const window = await personAtWindow(person.userData)
  const page = await window.window('/app/')
  const answer = async (words: string, button: string) => {
    const box = await window.window(words)
    const gone = box.gone().then(() => true)
    // A click that comes sooner than anybody reads is no answer, and has the box shown again.
    await wait(600)
    // A box finds its height after it was drawn: the button may move away from under the mouse.
    do await box.click(button).catch(() => {})
    while (!(await Promise.race([gone, wait(1000)])))
  }
  return {
    ...person,
    page,
    answer,
    async keepHistory() {
      await page.click('Keep its history')
      await answer('Keep the history', 'Keep its history')
      await page.sees('Everything is saved.')
    },
    async close() {
      window.leave()
      application.process.kill()
      await application.ended
      const env = { ...process.env, ...person.env }
      execFileSync(process.execPath, [join(HOUSE, 'bin', 'quarn'), 'service', 'stop'], { env, stdio: 'ignore' })
    },
  }
}
