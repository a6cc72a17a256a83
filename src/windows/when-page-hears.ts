import { setTimeout as wait } from 'node:timers/promises'
import { paced } from '../base/pace.ts'
import { mainWindow, pageIsLoading, summonWindow } from './main-window.ts'

const TRIES = 30
const BETWEEN_MS = 500

/** Brings the window forward and tells its page something, once that is there to hear it; after 15 s never. */
export async function whenPageHears(tell: () => void): Promise<void> {
  for (let tries = 1; pageIsLoading(); tries++) {
    if (tries === TRIES) return
    await wait(paced(BETWEEN_MS))
  }
  summonWindow(mainWindow()!)
  tell()
}
