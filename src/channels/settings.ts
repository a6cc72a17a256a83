import { asGiven, recordIfGiven, textIfText } from './marks.ts'
import { changes, looks, send } from './table.ts'

/** What the page can ask about settings, the look at the start, zoom. */
export const settingsChannels = {
  storeRead: looks('store:read', [asGiven]),
  storeWrite: changes('store:write', [asGiven, textIfText]),
  setSettings: changes('settings:set', [recordIfGiven]),
  zoomGet: looks('zoom:get', []),
  zoomSet: changes('zoom:set', [asGiven]),
}

/** The colours that the window begins with. */
export const lookChannels = {
  setBootLook: send('boot-look:set', [asGiven]),
}
/** Read once by the page's bridge, which waits for it. */
export const lookReadChannels = {
  bootLook: send('boot-look:get', []),
}
