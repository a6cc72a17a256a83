/*
 * Answers the page's requests about settings, its own store, the zoom and the look at boot. A
 * change is stored first, and only then are the login item and the launcher's shortcuts renewed,
 * each only if its setting changed.
 */
import { keepBootLook, readBootLook } from '../app/boot-look.ts'
import { appSettings, changeSettings, readPageStore, writePageStore } from '../app/settings.ts'
import { applyZoom, clampZoom } from '../app/zoom.ts'
import type { lookChannels, lookReadChannels, settingsChannels } from '../channels/settings.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop, Page } from '../desktop/desktop.ts'

type SettingsNeeds = {
  setLoginItem(): void
  /** The main window's page, while there is one. */
  mainPage(): Pick<Page, 'zoom'> | undefined
  renewLauncherShortcuts(): void
}

export const settingsHandlers = ({ setLoginItem, mainPage, renewLauncherShortcuts }: SettingsNeeds) =>
  ({
    storeRead: readPageStore,
    storeWrite: writePageStore,
    setSettings(partial) {
      if (!partial) throw new Error('not saved: the settings did not arrive')
      // Has to come before the two calls below: `setLoginItem` further down reads `autoStart` from
      // the stored settings and would otherwise pass on the old value.
      const changed = changeSettings(partial)
      if (changed.has('autoStart')) setLoginItem()
      if (changed.has('captureShortcuts')) renewLauncherShortcuts()
    },
    // While there is a main window, its own zoom counts; without one, the stored factor does.
    zoomGet: () => mainPage()?.zoom ?? appSettings().zoomFactor,
    zoomSet(factor) {
      applyZoom(mainPage(), factor)
      // Reads the zoom back from the page and does not repeat `factor`, which may lie outside the
      // range. Without a window the clamped factor is the answer.
      return mainPage()?.zoom ?? clampZoom(factor)
    },
  }) satisfies HandlersOf<typeof settingsChannels>

/** Whether the application opens at login. Not a checkout: it would start without what its own start command brings. */
export function setLoginItem(desktop: Pick<Desktop, 'setLoginItem'>, isPackaged: boolean): void {
  // A false `autoStart` is passed on as well, so switching it off reaches the system too.
  if (isPackaged) desktop.setLoginItem(appSettings().autoStart, ['--hidden'])
}

export const lookHandlers = { setBootLook: keepBootLook } satisfies HandlersOf<typeof lookChannels>
export const lookReadHandlers = { bootLook: readBootLook } satisfies HandlersOf<typeof lookReadChannels>
