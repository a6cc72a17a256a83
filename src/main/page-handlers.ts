import { advancedShortcutsDir } from '../app/command-shortcuts.ts'
import { openInBrowser } from '../app/open-in-browser.ts'
import { actionsHandlers } from '../handlers/actions.ts'
import { agentsHandlers } from '../handlers/agents.ts'
import { branchesHandlers } from '../handlers/branches.ts'
import { browsingHandlers } from '../handlers/browsing.ts'
import { captureHandlers } from '../handlers/capture.ts'
import { captureLibraryHandlers } from '../handlers/capture-library.ts'
import { filesHandlers } from '../handlers/files.ts'
import { historyHandlers } from '../handlers/history.ts'
import { mediaHandlers } from '../handlers/media.ts'
import { playerHandlers } from '../handlers/player.ts'
import { projectsHandlers } from '../handlers/projects.ts'
import { publishingHandlers } from '../handlers/publishing.ts'
import { savingHandlers } from '../handlers/saving.ts'
import { searchHandlers } from '../handlers/search.ts'
import { lookHandlers, settingsHandlers } from '../handlers/settings.ts'
import { shortcutsHandlers } from '../handlers/shortcuts.ts'
import { signInHandlers } from '../handlers/sign-in.ts'
import { signInModule } from '../handlers/sign-in-module.ts'
import { teamHandlers } from '../handlers/team.ts'
import { thumbnailsHandlers } from '../handlers/thumbnails.ts'
import { updaterHandlers } from '../handlers/updater.ts'
import { FilmPlayers } from '../media/mpv/film-players.ts'
import { comeForward } from '../windows/come-forward.ts'
import { openConnector } from '../windows/connector.ts'
import { mainWindow } from '../windows/main-window.ts'
import { mainWindowHandlers, windowButtonHandlers } from '../windows/main-window-handlers.ts'
import { questionForPage } from '../windows/relayed-questions.ts'
import { waysToCapture } from '../windows/ways-to-capture.ts'
import { windowChanged } from '../windows/window-events.ts'
import { setLoginItem } from './app-at-login.ts'
import type { Run } from './run.ts'
import { scriptPlaces, shareCliScript } from './where-installed.ts'

/** What answers `pageChannels`. */
export const pageHandlers = ({ desktop, install, isDev, keys }: Run) => ({
  ...mainWindowHandlers(isDev),
  ...settingsHandlers({
    setLoginItem: () => setLoginItem({ desktop, install }),
    mainPage: () => mainWindow()?.page,
    renewLauncherShortcuts: keys.renew,
  }),
  ...shortcutsHandlers(advancedShortcutsDir(desktop.facts), keys),
  ...filesHandlers(desktop),
  ...projectsHandlers(desktop),
  ...savingHandlers(desktop),
  ...historyHandlers,
  ...branchesHandlers,
  ...publishingHandlers,
  ...teamHandlers,
  ...signInHandlers({
    module: () => signInModule(scriptPlaces(install, 'cli-auth.js')),
    openInBrowser: address => openInBrowser(desktop.shell, address),
    comeForward: () => comeForward(desktop),
  }),
  ...actionsHandlers(questionForPage.on),
  ...agentsHandlers(shareCliScript(install), theme => openConnector(desktop, theme)),
  ...thumbnailsHandlers(desktop),
  ...mediaHandlers,
  ...captureHandlers(waysToCapture(desktop)),
  ...browsingHandlers(desktop),
  ...searchHandlers(desktop),
})

/** What answers `groupedChannels`. */
export const groupedHandlers = ({ desktop, updates }: Run) => ({
  vault: captureLibraryHandlers(desktop),
  mpv: playerHandlers(new FilmPlayers({ desktop, onWindowChange: windowChanged.on })),
  updater: updaterHandlers(desktop.facts, updates),
})

/** What answers `frameChannels`. */
export const frameHandlers = { ...windowButtonHandlers, ...lookHandlers }
