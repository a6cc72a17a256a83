import { asGiven, list } from './marks.ts'
import { person, push, request } from './table.ts'

/** What the page can ask about keys that work everywhere. */
export const shortcutsChannels = {
  getShortcutStatus: request('shortcuts:get-status', []),
  advancedShortcutsGet: request('advanced-shortcuts:get', []),
  advancedShortcutsSet: request('advanced-shortcuts:set', [person, list]),
  advancedShortcutRun: request('advanced-shortcuts:run', [asGiven]),
  onColorsPickLive: push('colors:pick-live'),
  onShortcutStatus: push('shortcuts:status'),
}

/** What was captured by one of these keys. Pages hear it where they hear of captures that they asked for. */
export const shortcutCaptureChannels = {
  onShortcutCapture: push('colors:preview'),
}
