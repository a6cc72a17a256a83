import { setTimeout as wait } from 'node:timers/promises'
import type { Desktop } from '../desktop/desktop.ts'
import { mainWindow, summonWindow } from './main-window.ts'

/** Long enough for a window to have got the focus, if it gets it. */
const FOCUS_MS = 150

/** Brings Velloran before the program that the person came from, and says whether it stands there. */
export async function comeForward(desktop: Pick<Desktop, 'windows'>): Promise<'front' | 'back'> {
  const window = mainWindow() ?? desktop.windows()[0]
  if (!window) return 'back'
  summonWindow(window)
  await wait(FOCUS_MS)
  return window.is.there && window.is.focused ? 'front' : 'back'
}
