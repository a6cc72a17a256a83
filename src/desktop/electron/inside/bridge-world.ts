// The page's side of the messages under Electron. The build puts the bridge script behind it.
import { contextBridge, ipcRenderer, webUtils } from 'electron'
import type { Answer } from '../../calls.ts'
import type { PageSide } from '../../page-side.ts'
import './titles.ts'
import { publication, publishUnpacked } from './publish.ts'

/**
 * An error crosses the processes as its message alone, so a new Error is made here. The comparison
 * with undefined lets an empty message throw, too.
 */
const opened = ({ value, error }: Answer): unknown => {
  if (error !== undefined) throw new Error(error)
  return value
}

export const side: PageSide = {
  address: location.href,
  platform: process.platform,
  request: async (channel, ...values) => opened(await ipcRenderer.invoke('desktop:request', channel, values)),
  send: (channel, ...values) => ipcRenderer.send('desktop:send', channel, values),
  // Holds up the page's script until the main process has set `returnValue`, unlike `request`,
  // which gives a promise.
  ask: (channel, ...values) => opened(ipcRenderer.sendSync('desktop:ask', channel, values)),
  listen(channel, listener) {
    // Keeps Electron's event from the listener. Removing needs this same function, not the
    // listener itself.
    const mine = (_event: unknown, ...values: unknown[]) => listener(...(values as never[]))
    ipcRenderer.on(channel, mine)
    return () => void ipcRenderer.removeListener(channel, mine)
  },
  pathOf: file => webUtils.getPathForFile(file),
  publish: (name, api) => {
    contextBridge.executeInMainWorld({ func: publishUnpacked, args: publication(name, api) })
  },
}
