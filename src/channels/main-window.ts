import { push, request } from './table.ts'

/** The main window's own buttons, for a page that draws the window's bar. */
export const windowButtonChannels = {
  minimize: request('window:minimize', []),
  maximize: request('window:maximize', []),
  close: request('window:close', []),
  isMaximized: request('window:is-maximized', []),
  onMaximizedChanged: push('window:maximized-changed'),
}

/** What brings people to the main window, and how large it draws. */
export const mainWindowChannels = {
  isDev: request('velloran:is-dev', []),
  takeOpenPath: request('editor:take-open-path', []),
  onLauncherOpenTab: push('launcher:open-tab'),
  onSummonReceived: push('summon:received'),
  onDeepLinkProject: push('deeplink:project'),
  onOpenPathReady: push('editor:open-path-ready'),
  onZoomChange: push('zoom:changed'),
}
