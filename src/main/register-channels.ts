import { advancedShortcutsDir } from '../app/advanced-shortcuts.ts'
import { openInBrowser } from '../app/open-in-browser.ts'
import { actionsChannels } from '../channels/actions.ts'
import { agentsChannels, connectorChannels } from '../channels/agents.ts'
import { branchesChannels } from '../channels/branches.ts'
import { browsingChannels, folderWatchChannels } from '../channels/browsing.ts'
import { captureChannels } from '../channels/capture.ts'
import { captureLibraryChannels } from '../channels/capture-library.ts'
import { filesChannels } from '../channels/files.ts'
import { historyChannels } from '../channels/history.ts'
import { mainWindowChannels, windowButtonChannels } from '../channels/main-window.ts'
import { mediaChannels } from '../channels/media.ts'
import { playerChannels } from '../channels/player.ts'
import { projectNewsChannels, projectsChannels } from '../channels/projects.ts'
import { publishingChannels } from '../channels/publishing.ts'
import { register } from '../channels/register.ts'
import { savingChannels } from '../channels/saving.ts'
import { searchChannels } from '../channels/search.ts'
import { lookChannels, lookReadChannels, settingsChannels } from '../channels/settings.ts'
import { shortcutCaptureChannels, shortcutsChannels } from '../channels/shortcuts.ts'
import { signInChannels } from '../channels/sign-in.ts'
import type { HandlersOf, Table } from '../channels/table.ts'
import { teamChannels } from '../channels/team.ts'
import { thumbnailsChannels } from '../channels/thumbnails.ts'
import { updaterChannels } from '../channels/updater.ts'
import { actionsHandlers } from '../handlers/actions.ts'
import { agentsHandlers } from '../handlers/agents.ts'
import { branchesHandlers } from '../handlers/branches.ts'
import { browsingHandlers, folderWatchHandlers } from '../handlers/browsing.ts'
import { captureHandlers } from '../handlers/capture.ts'
import { captureLibraryHandlers } from '../handlers/capture-library.ts'
import { filesHandlers } from '../handlers/files.ts'
import { historyHandlers } from '../handlers/history.ts'
import { mediaHandlers } from '../handlers/media.ts'
import { playerHandlers } from '../handlers/player.ts'
import { projectNewsHandlers, projectsHandlers } from '../handlers/projects.ts'
import { publishingHandlers } from '../handlers/publishing.ts'
import { savingHandlers } from '../handlers/saving.ts'
import { searchHandlers } from '../handlers/search.ts'
import { lookHandlers, lookReadHandlers, settingsHandlers } from '../handlers/settings.ts'
import { shortcutCaptureHandlers, shortcutsHandlers } from '../handlers/shortcuts.ts'
import { signInHandlers } from '../handlers/sign-in.ts'
import { signInModule } from '../handlers/sign-in-module.ts'
import { teamHandlers } from '../handlers/team.ts'
import { thumbnailsHandlers } from '../handlers/thumbnails.ts'
import { updaterHandlers } from '../handlers/updater.ts'
import { FilmPlayers } from '../media/player/film-players.ts'
import { comeForward } from '../windows/come-forward.ts'
import { connectorHandlers, openConnector } from '../windows/connector.ts'
import { mainWindow } from '../windows/main-window.ts'
import { mainWindowHandlers, windowButtonHandlers } from '../windows/main-window-handlers.ts'
import { windowsOf } from '../windows/people.ts'
import { questionForPage } from '../windows/relayed-questions.ts'
import { waysToCapture } from '../windows/ways-to-capture.ts'
import { windowChanged } from '../windows/window-changed.ts'
import { scriptPlaces, shareCliScript } from './install.ts'
import { setLoginItem } from './login-item.ts'
import type { Run } from './run.ts'

/** Puts all that the page can ask on its channels, a line for each family. */
export function registerChannels({ desktop, install, isDev, keys, updates }: Run): void {
  const windows = windowsOf(desktop)
  const add = <T extends Table>(table: T, handlers: HandlersOf<T>) => register(windows, table, handlers)

  add(windowButtonChannels, windowButtonHandlers)
  add(mainWindowChannels, mainWindowHandlers(isDev))
  add(lookChannels, lookHandlers)
  add(lookReadChannels, lookReadHandlers)
  add(
    settingsChannels,
    settingsHandlers({
      setLoginItem: () => setLoginItem({ desktop, install }),
      mainPage: () => mainWindow()?.page,
      renewLauncherShortcuts: keys.renew,
    }),
  )
  add(shortcutsChannels, shortcutsHandlers(advancedShortcutsDir(desktop.facts), keys))
  add(shortcutCaptureChannels, shortcutCaptureHandlers)
  add(updaterChannels, updaterHandlers(desktop.facts, updates))
  add(filesChannels, filesHandlers(desktop))
  add(projectsChannels, projectsHandlers(desktop))
  add(projectNewsChannels, projectNewsHandlers)
  add(savingChannels, savingHandlers(desktop))
  add(historyChannels, historyHandlers)
  add(branchesChannels, branchesHandlers)
  add(publishingChannels, publishingHandlers)
  add(teamChannels, teamHandlers)
  add(
    signInChannels,
    signInHandlers({
      module: () => signInModule(scriptPlaces(install, 'cli-auth.js')),
      openInBrowser: address => openInBrowser(desktop.shell, address),
      comeForward: () => comeForward(desktop),
    }),
  )
  add(actionsChannels, actionsHandlers(questionForPage.on))
  add(
    agentsChannels,
    agentsHandlers(shareCliScript(install), theme => openConnector(desktop, theme)),
  )
  add(connectorChannels, connectorHandlers)
  add(thumbnailsChannels, thumbnailsHandlers(desktop))
  add(mediaChannels, mediaHandlers)
  add(playerChannels, playerHandlers(new FilmPlayers({ desktop, onWindowChange: windowChanged.on })))
  add(captureChannels, captureHandlers(waysToCapture(desktop)))
  add(captureLibraryChannels, captureLibraryHandlers(desktop))
  add(folderWatchChannels, folderWatchHandlers)
  add(browsingChannels, browsingHandlers(desktop))
  add(searchChannels, searchHandlers(desktop))
}
