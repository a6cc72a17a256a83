import type { LauncherShortcuts } from '../app/global-shortcuts.ts'
import type { SelfUpdate } from '../app/self-update.ts'
import type { Desktop } from '../desktop/desktop.ts'
import type { PagePlace } from './page-place.ts'
import type { Install } from './where-installed.ts'

/** What the steps of one run of the application share. */
export type Run = {
  install: Install
  desktop: Desktop
  page: PagePlace
  /** That work everywhere. */
  keys: LauncherShortcuts
  /** Of the application itself. */
  updates: SelfUpdate
  /** Somebody works on the page: it comes from its own tools, and nothing updates itself. */
  isDev: boolean
}
