/*
 * Connects the channel tables with the handlers that answer them, for one run. `registerChannels`
 * has the handlers for pages and groups made from the run, takes the others as they are imported,
 * and sends each pair through `add` to `register`, with the windows of the run's desktop.
 */
import { connectorChannels } from '../channels/agents.ts'
import { folderWatchChannels } from '../channels/browsing.ts'
import { frameChannels, groupedChannels, pageChannels } from '../channels/page-channels.ts'
import { projectNewsChannels } from '../channels/projects.ts'
import { register } from '../channels/register.ts'
import { lookReadChannels } from '../channels/settings.ts'
import { shortcutCaptureChannels } from '../channels/shortcuts.ts'
import type { HandlersOf, Table } from '../channels/table.ts'
import { folderWatchHandlers } from '../handlers/browsing.ts'
import { projectNewsHandlers } from '../handlers/projects.ts'
import { lookReadHandlers } from '../handlers/settings.ts'
import { shortcutCaptureHandlers } from '../handlers/shortcuts.ts'
import { connectorHandlers } from '../windows/connector.ts'
import { windowsOf } from '../windows/people.ts'
import { frameHandlers, groupedHandlers, pageHandlers } from './page-handlers.ts'
import type { Run } from './run.ts'

/** Puts all that the page can ask on its channels. */
export function registerChannels(run: Run): void {
  const windows = windowsOf(run.desktop)
  // Generic, so that the compiler checks each table against its own handlers.
  const add = <T extends Table>(table: T, handlers: HandlersOf<T>) => register(windows, table, handlers)
  // Each call builds a new `FilmPlayers`, so the result is kept and its parts are shared out
  // below.
  const grouped = groupedHandlers(run)

  add(frameChannels, frameHandlers)
  add(pageChannels, pageHandlers(run))
  add(groupedChannels.vault, grouped.vault)
  add(groupedChannels.mpv, grouped.mpv)
  add(groupedChannels.updater, grouped.updater)
  // What the page's side of the bridge asks by itself.
  add(lookReadChannels, lookReadHandlers)
  // These handlers are ready-made and hold nothing of `run`.
  add(shortcutCaptureChannels, shortcutCaptureHandlers)
  add(projectNewsChannels, projectNewsHandlers)
  add(folderWatchChannels, folderWatchHandlers)
  add(connectorChannels, connectorHandlers)
}
