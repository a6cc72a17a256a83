// Runs before every page, with or without a bridge.
import { contextBridge, ipcRenderer } from 'electron'
import { tellTitles } from '../../page-side.ts'

if (window === top) {
  contextBridge.executeInMainWorld({ func: tellTitles })
  const tell = (event: Event) => ipcRenderer.send('desktop:titled', String((event as CustomEvent).detail))
  document.addEventListener('desktop:titled', tell)
}
