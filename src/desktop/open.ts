import { openChromiumDesktop } from './chromium/open.ts'
import type { Desktop, DesktopSettings } from './desktop.ts'
import { openElectronDesktop } from './electron/open.ts'

/** Call it once, before anything else of the desktop. It does not wait for the platform. */
export function openDesktop(settings: DesktopSettings): Desktop {
  return process.versions.electron ? openElectronDesktop(settings) : openChromiumDesktop(settings)
}
