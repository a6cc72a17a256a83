/*
 * Joins the launcher's shortcuts to what they do in this application: the desktop gives the keys
 * and facts, the window modules give the actions.
 */
import { advancedShortcutsDir } from '../app/command-shortcuts.ts'
import { type LauncherShortcuts, launcherShortcuts } from '../app/global-shortcuts.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { mainWindow, summonWindow } from '../windows/main-window.ts'
import { tabWanted } from '../windows/outside-calls.ts'
import { waysToCapture } from '../windows/ways-to-capture.ts'

/** The keys that work everywhere, with what they do here. */
export function ownKeys(desktop: Desktop): LauncherShortcuts {
  const { shortcuts, facts } = desktop
  const { fullScreen, region } = waysToCapture(desktop)
  return launcherShortcuts({
    keys: shortcuts,
    folder: advancedShortcutsDir(facts),
    toFront() {
      // Looked up at each press, since the window may have come or gone since; the answer says
      // whether there was one to summon.
      const window = mainWindow()
      if (window) summonWindow(window)
      return window !== undefined
    },
    openCaptures: () => tabWanted.tell('capture'),
    captureFullScreen: fullScreen,
    captureScreenRegion: region,
  })
}
