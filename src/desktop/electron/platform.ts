import { createRequire } from 'node:module'

const load = createRequire(import.meta.url)

/** Electron's own modules. Only inside Electron: anywhere else this package would begin to fetch its program. */
export const electron = (): typeof import('electron') => load('electron')
export const electronUpdater = (): typeof import('electron-updater') => load('electron-updater')
