/*
 * Puts up the tray icon, whose click and 'Show' entry bring the main window forward, and takes it
 * down again. The one icon is held in module state between createTray and destroyTray.
 */
import type { Desktop } from '../desktop/desktop.ts'
import { identity } from '../install/install-identity.ts'
import { appIcon } from './app-icon.ts'
import { mainWindow, startQuitting } from './main-window.ts'

let tray: { destroy(): void } | undefined

/** The icon near the clock, where Velloran lives on while its window is closed. */
export function createTray(desktop: Desktop): void {
  const side = process.platform === 'darwin' ? 22 : 32
  tray = desktop.tray({
    picture: appIcon(desktop.facts.applicationFolder, side),
    tip: identity().productName,
    opened: showMainWindow,
    menu: [
      { label: 'Show', act: showMainWindow },
      'line',
      {
        label: 'Quit',
        act() {
          // startQuitting runs before the desktop is told to quit.
          startQuitting()
          desktop.quit()
        },
      },
    ],
  })
}

export function destroyTray(): void {
  tray?.destroy()
  // Forgetting the icon makes a second call do nothing.
  tray = undefined
}

function showMainWindow(): void {
  mainWindow()?.act('show')
  mainWindow()?.act('focus')
}
