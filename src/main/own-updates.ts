import { type SelfUpdate, selfUpdate } from '../app/self-update.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { mainWindow, pageIsLoading } from '../windows/main-window.ts'
import { isQuitting, startQuitting } from '../windows/quitting.ts'

/** Newer versions of the application, told to the main window's page. */
export function ownUpdates(desktop: Desktop): SelfUpdate {
  return selfUpdate({
    desktop,
    pageIsLoading,
    isHidden: () => mainWindow()?.is.shown === false,
    isQuitting,
    startQuitting,
  })
}
