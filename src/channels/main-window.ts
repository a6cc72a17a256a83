import { changes, looks, push } from './table.ts'

/** The main window's own buttons, for a page that draws the window's bar. */
export const windowButtonChannels = {
  minimize: changes('window:minimize', []),
  maximize: changes('window:maximize', []),
  close: changes('window:close', []),
  isMaximized: looks('window:is-maximized', []),
  onMaximizedChanged: push('window:maximized-changed'),
}

/** What brings people to the main window, and how large it draws. */
export const mainWindowChannels = {
  isDev: looks('velloran:is-dev', []),
  takeOpenPath: changes('editor:take-open-path', []),
  onLauncherOpenTab: push('launcher:open-tab'),
  onSummonReceived: push('summon:received'),
  onDeepLinkProject: push('deeplink:project'),
  onOpenPathReady: push('editor:open-path-ready'),
  onZoomChange: push('zoom:changed'),
}
