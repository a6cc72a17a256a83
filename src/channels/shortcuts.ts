import { asGiven, list } from './marks.ts'
import { asks, changes, looks, push } from './table.ts'

/** What the page can ask about keys that work everywhere. */
export const shortcutsChannels = {
  getShortcutStatus: looks('shortcuts:get-status', []),
  advancedShortcutsGet: looks('advanced-shortcuts:get', []),
  advancedShortcutsSet: asks('advanced-shortcuts:set', [list]),
  advancedShortcutRun: changes('advanced-shortcuts:run', [asGiven]),
  onColorsPickLive: push('colors:pick-live'),
  onShortcutStatus: push('shortcuts:status'),
}

/** What was captured by one of these keys. Pages hear it where they hear of captures that they asked for. */
export const shortcutCaptureChannels = {
  onShortcutCapture: push('colors:preview'),
}
