import { setTimeout as wait } from 'node:timers/promises'
import { bootBounded, bootStep, inOrder } from '../app/boot-steps.ts'
import { advancedShortcutsDir, keepHotkeysAgent } from '../app/command-shortcuts.ts'
import { rendererLog } from '../app/logs.ts'
import { openExternal } from '../app/open-in-browser.ts'
import { resetAfterVersionChange, updatedFrom } from '../app/self-update.ts'
import { loadSettings } from '../app/settings.ts'
import { noteUiBootSucceeded } from '../app/ui-launch.ts'
import { startUiUpdateLoop } from '../app/ui-update.ts'
import { paced } from '../base/pace.ts'
import { startCaptureLibrary } from '../captures/capture-library.ts'
import type { Box } from '../desktop/desktop.ts'
import { originOf, permitted } from '../guards/web-guard.ts'
import { vaultCaps } from '../handlers/capture-library.ts'
import { setLoginItem } from '../handlers/settings.ts'
import { ensureDataDirs } from '../install/base-data-folder.ts'
import { checkClientFloor } from '../vault/cloud/update-required.ts'
import { startSearch } from '../vornide/start-search.ts'
import { appPages } from '../windows/app-pages.ts'
import { createMainWindow } from '../windows/create-main-window.ts'
import { installPreferencesWatchdog } from '../windows/developer-tools.ts'
import { registerExplorerOpenWith } from '../windows/explorer-menu.ts'
import { mainWindow, summonWindow } from '../windows/main-window.ts'
import { deliverLinkIn, deliverPathIn } from '../windows/outside-calls.ts'
import { createTray } from '../windows/tray.ts'
import type { Run } from './run.ts'
import { startDeferred } from './start-deferred.ts'
import { shareCliScript } from './where-installed.ts'
import { endWithoutWindow } from './without-window.ts'

const FLOOR_CHECK_MS = 8000
const WIPE_MS = 10_000
/** What waits for the window to be seen waits no longer than this. */
const UNSEEN_MS = 20_000
const AFTER_RESUME_MS = 2000

/** The platform is there: the window comes as early as it can, then what runs beside it. */
export function whenReady(run: Run): void {
  inOrder(run, [
    ['app ready', takeOwnWords],
    ['factory-reset block done', resetPages],
    ['prefs watchdog + data dirs', prepareData],
    ['ui-update loop started + settings loaded', readSettings],
    ['page served', servePage],
    ['permissions', permitPages],
    ['capture library', () => startCaptureLibrary(vaultCaps)],
    ['createWindow returned (load in flight)', openMainWindow],
    ['launcher shortcuts + hotkeys agent', claimKeys],
    ['update checks', ({ updates, isDev }) => isDev || updates.schedule()],
    ['repaint after sleep', repaintAfterSleep],
    ['tray', ({ desktop }) => createTray(desktop)],
    ['login item', ({ desktop, install }) => setLoginItem(desktop, install.isPackaged)],
    ['search begun', findFiles],
  ])
}

/** What this process was started with. */
function takeOwnWords({ desktop: { facts } }: Run): void {
  deliverLinkIn(process.argv)
  deliverPathIn(process.argv)
  registerExplorerOpenWith(facts)
  setTimeout(checkClientFloor, FLOOR_CHECK_MS).unref()
}

/** Before the page comes: what it stores from its first moment on is to stay. At a first start it has stored nothing. */
function resetPages({ install, desktop }: Run): void {
  const isReset = resetAfterVersionChange(install.version, desktop.facts.folder('application data'))
  if (!isReset || updatedFrom() === null) return
  void bootBounded('clearStorageData', WIPE_MS, () => desktop.clearPages())
}

function prepareData(): void {
  installPreferencesWatchdog()
  ensureDataDirs()
}

function readSettings({ page, desktop }: Run): void {
  if (page.isRenewed) startUiUpdateLoop()
  loadSettings(desktop.keyStore)
}

function servePage({ page, desktop }: Run): void {
  if (!page.folder) return
  desktop.serveApp(appPages(page.folder))
  console.log(`[desktop] UI served locally from ${page.folder}`)
}

function permitPages({ desktop, page }: Run): void {
  desktop.permit(({ name, address = '', media, wanted }) => {
    const yes = permitted(name, address, page.origin, media)
    if (wanted && !yes) console.warn(`[permissions] refused ${name} to ${originOf(address) || 'an unknown frame'}`)
    return yes
  })
}

function openMainWindow(run: Run): void {
  const { desktop, page, isDev, updates } = run
  let deferred = false
  const startOnce = () => {
    if (!deferred) startDeferred(run)
    deferred = true
  }
  const open = () =>
    createMainWindow({
      desktop,
      address: page.address,
      openInBrowser: address => void openExternal(desktop.shell, address),
      settled() {
        tellTerminal(run)
        startOnce()
      },
      impossible: desktop.facts.needsBrowser ? noBrowser : undefined,
      pageUp() {
        if (page.isDownloaded) noteUiBootSucceeded()
        updates.pageLoaded()
      },
      said: isDev ? rendererLog() : undefined,
    })
  bootStep('creating window')
  open()
  setTimeout(startOnce, paced(UNSEEN_MS))
  desktop.on('activated', () => {
    const window = mainWindow()
    if (window) summonWindow(window)
    else open()
  })
}

function noBrowser(): never {
  endWithoutWindow('no browser starts on this display, or one of an earlier start hangs and must be ended first')
}

/** Whoever started a checkout from a terminal still sees that. */
function tellTerminal({ install }: Run): void {
  if (install.isPackaged) return
  process.stdout.write('Velloran is open. Closing its window leaves it running; Ctrl+C here ends it\n')
}

function claimKeys({ keys, desktop }: Run): void {
  keys.register()
  keepHotkeysAgent(advancedShortcutsDir(desktop.facts))
}

function repaintAfterSleep({ desktop }: Run): void {
  desktop.on('resumed', async () => {
    await wait(AFTER_RESUME_MS)
    mainWindow()?.page.repaint()
  })
}

function findFiles({ desktop, install }: Run): void {
  const ask = async (box: Box) => (mainWindow() ? desktop.ask(box, mainWindow()) : box.cancel)
  void startSearch({ ask, shareCli: shareCliScript(install) })
}
