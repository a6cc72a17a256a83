import { setTimeout as wait } from 'node:timers/promises'
import { eventList } from '../base/event-list.ts'
import { paced } from '../base/pace.ts'
import { mainWindow, pageIsLoading, summonWindow } from './main-window.ts'

const COMES_MS = 15_000
const LOOK_MS = 50

export const summonReceived = eventList<[]>()

/** Somebody outside asked for the window: it comes forward, and its page is told. */
export async function summonFromOutside(): Promise<void> {
  const window = mainWindow()
  if (!window) return
  summonWindow(window)
  if (await pageComes()) summonReceived.tell()
}

/** Brings the window forward and tells its page something. A page that does not come up soon never hears it. */
export async function whenPageHears(tell: () => void): Promise<void> {
  if (!(await pageComes())) return
  summonWindow(mainWindow()!)
  // A hidden page may have to come up again to be seen.
  if (await pageComes()) tell()
}

async function pageComes(): Promise<boolean> {
  for (let waited = 0; pageIsLoading(); waited += LOOK_MS) {
    if (waited >= COMES_MS) return false
    await wait(paced(LOOK_MS))
  }
  return true
}
