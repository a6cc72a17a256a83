import { asGiven, list } from './marks.ts'
import { push, request } from './table.ts'

/** What the page can ask about keys that work everywhere. */
export const shortcutsChannels = {
  getShortcutStatus: request('shortcuts:get-status', []),
  advancedShortcutsGet: request('advanced-shortcuts:get', []),
  advancedShortcutsSet: request('advanced-shortcuts:set', [list]),
  advancedShortcutRun: request('advanced-shortcuts:run', [asGiven]),
  onColorsPickLive: push('colors:pick-live'),
  onShortcutStatus: push('shortcuts:status'),
}
