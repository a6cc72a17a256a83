import { eventList } from '../base/event-list.ts'
import type { Window } from '../desktop/desktop.ts'
import { forceForeground } from './force-foreground.ts'
import type { PageLoading } from './page-loading.ts'

type Current = {
  window: Window
  loading: PageLoading
  /** Some page has finished loading in it, the connecting one or the real one. */
  painted: boolean
  /** Somebody summoned it before that. */
  awaited: boolean
}
let current: Current | undefined

export const maximisedChanged = eventList<[maximised: boolean]>()

/** The window with Velloran's page, to which nearly everything is told. */
export const mainWindow = (): Window | undefined => current?.window

export function setMainWindow(made: Current | undefined): void {
  current = made
}

/** Whether the real page has still to come: until then nobody hears what it is told. */
export const pageIsLoading = (): boolean => !current?.loading.isUp() || current.window.page.loading

/** Brings a window forward; the main one as soon as it has something to show. */
export function summonWindow(window: Window): void {
  if (window !== current?.window || current.painted) return void forceForeground(window)
  current.awaited = true
  current.loading.showConnecting()
}
