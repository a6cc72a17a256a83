import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startApplication } from './application.ts'
import { HOUSE, type Person } from './person.ts'
import { personAtWindow, type SeenPage } from './person-at-window.ts'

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
