import { push, request } from './table.ts'

/** What the page can ask about newer versions of Velloran itself. */
export const updaterChannels = {
  currentVersion: request('updater:current-version', []),
  isDev: request('updater:is-dev', []),
  justUpdated: request('updater:just-updated', []),
  checkNow: request('updater:check-now', []),
  applyNow: request('updater:apply-now', []),
  onEvent: push('updater:event'),
}
