import { eventList } from '../base/event-list.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { deepLinkFromArgv, isDeepLink, resolveDeepLink } from './deep-links.ts'
import { mainWindow, summonWindow } from './main-window.ts'
import { deliverOpenPath, openPathFromArgv } from './open-path.ts'
import { isQuitting } from './quitting.ts'
import { summonFromOutside, whenPageHears } from './summons.ts'

export const tabWanted = eventList<[tab: string]>()
export const projectLinked = eventList<[{ path: string }]>()

/** A second start of the application: it ended at once, and what it was started with is for this one, or the next. */
export async function takeSecondStart(desktop: Pick<Desktop, 'relaunch'>, words: string[]): Promise<void> {
  if (isQuitting()) {
    desktop.relaunch(words)
    return
  }
  if (mainWindow()) {
    // The page hears of the summons first, and goes from there to what is linked.
    await summonFromOutside()
    deliverLinkIn(words)
  }
  deliverPathIn(words)
}

export function deliverLinkIn(words: string[]): void {
  const link = deepLinkFromArgv(words)
  if (link) deliverDeepLink(link)
}

export function deliverPathIn(words: string[]): void {
  const path = openPathFromArgv(words)
  if (path) void deliverOpenPath(path)
}

/** On macOS, the operating system hands links over by itself, also before the first window can be opened. */
export function hearOpenedAddresses(desktop: Desktop): void {
  let isReady = false
  let waiting: string | undefined
  desktop.on('address opened', address => {
    if (!isDeepLink(address)) return
    if (!isReady) {
      waiting = address
      return
    }
    const window = mainWindow()
    if (window) summonWindow(window)
    deliverDeepLink(address)
  })
  void desktop.ready.then(() => {
    isReady = true
    if (waiting) deliverDeepLink(waiting)
  })
}

function deliverDeepLink(address: string): void {
  const path = resolveDeepLink(address)
  if (path === null) return
  void whenPageHears(() => {
    tabWanted.tell('sharing')
    projectLinked.tell({ path })
  })
}
