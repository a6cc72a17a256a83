import { asGiven, recordIfGiven, textIfText } from './marks.ts'
import { request, send } from './table.ts'

/** What the page can ask about settings, the look at the start, zoom. */
export const settingsChannels = {
  storeRead: request('store:read', [asGiven]),
  storeWrite: request('store:write', [asGiven, textIfText]),
  setSettings: request('settings:set', [recordIfGiven]),
  zoomGet: request('zoom:get', []),
  zoomSet: request('zoom:set', [asGiven]),
}

/** The colours that the window begins with. */
export const lookChannels = {
  setBootLook: send('boot-look:set', [asGiven]),
}
/** Read once by the page's bridge, which waits for it. */
export const lookReadChannels = {
  bootLook: send('boot-look:get', []),
}
