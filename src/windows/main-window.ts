import { setTimeout as wait } from 'node:timers/promises'
import { eventList } from '../base/event-list.ts'
import { paced } from '../base/pace.ts'
import type { Change, Desktop, Window } from '../desktop/desktop.ts'
import type { PageLoading } from './page-loading.ts'

/** Long enough for the operating system to have put the window before all others. */
const ON_TOP_MS = 120

/** Long enough for a window to have got the focus, if it gets it. */
const FOCUS_MS = 150

const COMES_MS = 15_000
const LOOK_MS = 50

type Current = {
  window: Window
  loading: PageLoading
  /** Some page has finished loading in it, the connecting one or the real one. */
  painted: boolean
  /** Somebody summoned it before that. */
  awaited: boolean
}
let current: Current | undefined
let quitting = false
export const maximisedChanged = eventList<[maximised: boolean]>()

/** A window was moved to another size or state; told with its page's number. */
export const windowChanged = eventList<[page: number, what: Change]>()

/** A window's page is gone or makes way for another document; told with the page's number. */
export const pageLeft = eventList<[page: number]>()

export const summonReceived = eventList<[]>()

/** The window with Velloran's page, to which nearly everything is told. */
export const mainWindow = (): Window | undefined => current?.window

export function setMainWindow(made: Current | undefined): void {
  current = made
}

/** Whether the real page has still to come: until then nobody hears what it is told. */
export const pageIsLoading = (): boolean => !current?.loading.isUp() || current.window.page.loading

/** Whether the application ends: only then does closing the main window close it. */
export const isQuitting = (): boolean => quitting

export function startQuitting(): void {
  quitting = true
}

/** Brings a window forward; the main one as soon as it has something to show. */
export function summonWindow(window: Window): void {
  if (window !== current?.window || current.painted) return void forceForeground(window)
  current.awaited = true
  current.loading.showConnecting()
}

/** Brings a window before all others, also where the operating system lets no program take the focus. */
export async function forceForeground(window: Window): Promise<void> {
  try {
    if (window.is.minimised) window.act('restore')
    window.onTop(true)
    for (const act of ['show', 'focus', 'raise'] as const) window.act(act)
    await wait(ON_TOP_MS)
    if (window.is.there) window.onTop(false)
  } catch {}
}

/** Brings Velloran before the program that the person came from, and says whether it stands there. */
export async function comeForward(desktop: Pick<Desktop, 'windows'>): Promise<'front' | 'back'> {
  const window = mainWindow() ?? desktop.windows()[0]
  if (!window) return 'back'
  summonWindow(window)
  await wait(FOCUS_MS)
  return window.is.there && window.is.focused ? 'front' : 'back'
}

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
