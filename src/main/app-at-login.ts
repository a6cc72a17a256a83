import { appSettings } from '../app/settings.ts'
import type { Run } from './run.ts'

/** Whether the application opens at login. Not a checkout: it would start without what its own start command brings. */
export function setLoginItem({ desktop, install }: Pick<Run, 'desktop' | 'install'>): void {
  if (install.isPackaged) desktop.setLoginItem(appSettings().autoStart, ['--hidden'])
}
