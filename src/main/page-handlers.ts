/*
 * Builds the functions that answer the page and binds them to their channel tables.
 * `registerChannels` takes a finished run, has the handlers made from it, and passes each table
 * with its handlers to `register`, with the same windows. `pageHandlers` spreads its groups into
 * one flat object, so that of two groups with the same name in them the later would answer.
 * `groupedHandlers` keeps its groups under keys of their own, and `frameHandlers` needs no run: it
 * is put together once, when the module loads.
 */
import { askQuarn } from '../app/ask-quarn.ts'
import { advancedShortcutsDir } from '../app/command-shortcuts.ts'
import { openInBrowser } from '../app/open-in-browser.ts'
import { connectorChannels } from '../channels/agents.ts'
import { folderWatchChannels } from '../channels/browsing.ts'
import { frameChannels, groupedChannels, pageChannels } from '../channels/page-channels.ts'
import { projectNewsChannels } from '../channels/projects.ts'
import { lookReadChannels } from '../channels/settings.ts'
import { shortcutCaptureChannels } from '../channels/shortcuts.ts'
import type { HandlersOf, Table } from '../channels/table.ts'
import { register } from '../channels/table.ts'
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
import { lookHandlers, lookReadHandlers, setLoginItem, settingsHandlers } from '../handlers/settings.ts'
import { shortcutCaptureHandlers, shortcutsHandlers } from '../handlers/shortcuts.ts'
import { signInHandlers } from '../handlers/sign-in.ts'
import { signInModule } from '../handlers/sign-in-module.ts'
import { teamHandlers } from '../handlers/team.ts'
import { thumbnailsHandlers } from '../handlers/thumbnails.ts'
import { updaterHandlers } from '../handlers/updater.ts'
import { FilmPlayers } from '../media/mpv/film-players.ts'
import { connectorHandlers, openConnector } from '../windows/connector.ts'
import { comeForward, mainWindow, windowChanged } from '../windows/main-window.ts'
import { mainWindowHandlers, windowButtonHandlers } from '../windows/main-window-handlers.ts'
import { windowsOf } from '../windows/people.ts'
import { questionForPage } from '../windows/relayed-questions.ts'
import type { Run } from './run.ts'
import { scriptPlaces, shareCliScript } from './where-installed.ts'

/** Puts all that the page can ask on its channels. */
export function registerChannels(run: Run): void {
  const windows = windowsOf(run.desktop)
  // The type parameter ties the two together: a table that is given the handlers of another, or
  // lacks one, fails the type check here and not at the page's first question.
  const add = <T extends Table>(table: T, handlers: HandlersOf<T>) => register(windows, table, handlers)
  // Called once and kept, since each call makes a new `FilmPlayers`; a call for each group below
  // would leave players that no channel reaches.
  const grouped = groupedHandlers(run)

  add(frameChannels, frameHandlers)
  // Made for this run: these handlers close over its desktop, install, keys and capture, whereas
  // `frameHandlers` above is the same object for whoever imports it.
  add(pageChannels, pageHandlers(run))
  add(groupedChannels.vault, grouped.vault)
  add(groupedChannels.mpv, grouped.mpv)
  add(groupedChannels.updater, grouped.updater)
  // What the page's side of the bridge asks by itself.
  add(lookReadChannels, lookReadHandlers)
  add(shortcutCaptureChannels, shortcutCaptureHandlers)
  add(projectNewsChannels, projectNewsHandlers)
  add(folderWatchChannels, folderWatchHandlers)
  add(connectorChannels, connectorHandlers)
}

/** What answers `pageChannels`. */
export const pageHandlers = ({ desktop, install, isDev, keys, capture }: Run) => ({
  ...mainWindowHandlers(isDev),
  ...settingsHandlers({
    // Inside the arrow the name means the imported function, not this property, so it doesn't call
    // itself. The handlers call it without arguments; desktop and install are bound here.
    setLoginItem: () => setLoginItem(desktop, install.isPackaged),
    // Asked anew at each call, because the main window may not be there yet or may be gone; the
    // answer is then undefined.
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
    // An arrow, so that the places are worked out and the module is fetched when a handler wants
    // it, not while the handlers are built.
    module: () => signInModule(scriptPlaces(install, 'cli-auth.js')),
    // The script's path is worked out for each command here, but `agentsHandlers` below gets it
    // once, as a finished value.
    quarn: (command, typed) => askQuarn(shareCliScript(install), command, typed),
    openInBrowser: address => openInBrowser(desktop.shell, address),
    comeForward: () => comeForward(desktop),
  }),
  ...actionsHandlers(questionForPage.on),
  ...agentsHandlers(shareCliScript(install), theme => openConnector(desktop, theme)),
  ...thumbnailsHandlers(desktop),
  ...mediaHandlers,
  ...captureHandlers(capture),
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
