import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { HOUSE, type Person } from './person.ts'
import { personAtWindow, type SeenPage } from './person-at-window.ts'

/** Somebody before Velloran's window. */
export type AtVelloran = Person & {
  page: SeenPage
  /** Waits for a box of the application's, and presses its button. */
  answer(words: string, button: string): Promise<void>
  /** Ends the application, and the background service that it leaves for the time when nobody looks. */
  close(): Promise<void>
}

/** Starts the application as people do, in a window that nobody sees. */
export async function openVelloran(person: Person): Promise<AtVelloran> {
  mkdirSync(person.home, { recursive: true })
  const env = { ...process.env, ...person.env, VELLORAN_LOCAL_UI: '1', VELLORAN_UNSEEN: '1' }
  const program = join(HOUSE, 'dist', 'velloran', 'program', 'main.js')
  const running = spawn(process.execPath, [program], { cwd: person.home, env, stdio: 'ignore' })
  const window = await personAtWindow(person.userData)
  return {
    ...person,
    page: await window.window('/app/'),
    async answer(words, button) {
      const box = await window.window(words)
      const gone = box.gone().then(() => true)
      // A box finds its height after it was drawn: the button may move away from under the mouse.
      do await box.click(button).catch(() => {})
      while (!(await Promise.race([gone, wait(1000)])))
    },
    async close() {
      window.leave()
      if (running.exitCode === null && running.kill()) await once(running, 'exit')
      execFileSync(process.execPath, [join(HOUSE, 'bin', 'quarn'), 'service', 'stop'], { env, stdio: 'ignore' })
    },
  }
}
