import { push, request } from './table.ts'

/** What the page can ask about the main window, and what brings people to it. */
export const mainWindowChannels = {
  minimize: request('window:minimize', []),
  maximize: request('window:maximize', []),
  close: request('window:close', []),
  isMaximized: request('window:is-maximized', []),
  onMaximizedChanged: push('window:maximized-changed'),
  isDev: request('velloran:is-dev', []),
  takeOpenPath: request('editor:take-open-path', []),
  onLauncherOpenTab: push('launcher:open-tab'),
  onSummonReceived: push('summon:received'),
  onDeepLinkProject: push('deeplink:project'),
  onOpenPathReady: push('editor:open-path-ready'),
  onZoomChange: push('zoom:changed'),
}
