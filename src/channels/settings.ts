import { asGiven } from './marks.ts'
import { request, send } from './table.ts'

/** What the page can ask about settings, the look at the start, zoom. */
export const settingsChannels = {
  setBootLook: send('boot-look:set', [asGiven]),
  storeRead: request('store:read', [asGiven]),
  storeWrite: request('store:write', [asGiven, asGiven]),
  setSettings: request('settings:set', [asGiven]),
  zoomGet: request('zoom:get', []),
  zoomSet: request('zoom:set', [asGiven]),
}
