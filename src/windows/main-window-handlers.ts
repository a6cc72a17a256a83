/*
 * Connects the channels of the main window's page to the window itself and to the event lists that
 * other modules tell. The window is looked up at each call, so a missing one makes the buttons do
 * nothing.
 */
import { zoomChanged } from '../app/zoom.ts'
import type { mainWindowChannels, windowButtonChannels } from '../channels/main-window.ts'
import type { HandlersOf } from '../channels/table.ts'
import { projectLinked, tabWanted } from './deep-links.ts'
import { mainWindow, maximisedChanged, summonReceived } from './main-window.ts'
import { openPathReady, takeOpenPath } from './open-path.ts'

export const windowButtonHandlers = {
  minimize: () => mainWindow()?.act('minimise'),
  maximize: () => mainWindow()?.act(mainWindow()?.is.maximised ? 'unmaximise' : 'maximise'),
  // Closing only hides the window, so its page stays loaded and can be summoned again.
  close: () => mainWindow()?.act('hide'),
  isMaximized: () => mainWindow()?.is.maximised ?? false,
  onMaximizedChanged: maximisedChanged.on,
} satisfies HandlersOf<typeof windowButtonChannels>

/**
 * `onOpenPathReady` carries no path: the page answers it by calling `takeOpenPath`, which hands
 * the path out once.
 */
export const mainWindowHandlers = (isDev: boolean) =>
  ({
    isDev: () => isDev,
    takeOpenPath,
    onLauncherOpenTab: tabWanted.on,
    onSummonReceived: summonReceived.on,
    onDeepLinkProject: projectLinked.on,
    onOpenPathReady: openPathReady.on,
    onZoomChange: zoomChanged.on,
  }) satisfies HandlersOf<typeof mainWindowChannels>
