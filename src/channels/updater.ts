import { changes, looks, push } from './table.ts'

/** What the page can ask about newer versions of Velloran itself. */
export const updaterChannels = {
  currentVersion: looks('updater:current-version', []),
  isDev: changes('updater:is-dev', []),
  justUpdated: looks('updater:just-updated', []),
  checkNow: changes('updater:check-now', []),
  applyNow: changes('updater:apply-now', []),
  onEvent: push('updater:event'),
}
