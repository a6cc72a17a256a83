import { setTimeout as wait } from 'node:timers/promises'
import { bootBounded, bootStep, inOrder, msSinceBoot } from '../app/boot-steps.ts'
import { advancedShortcutsDir } from '../app/command-shortcuts.ts'
import { ensureHotkeysAgent, keepHotkeysAgent } from '../app/keep-hotkeys-agent.ts'
import { rendererLog } from '../app/logs.ts'
import { openExternal } from '../app/open-in-browser.ts'
import { resetAfterVersionChange, updatedFrom } from '../app/reset-after-update.ts'
import { loadSettings } from '../app/settings.ts'
import { ownWords } from '../app/start-program.ts'
import { ensureSummonShortcut } from '../app/summon-shortcut.ts'
import { noteUiBootSucceeded } from '../app/ui-launch.ts'
import { startUiUpdateLoop } from '../app/ui-update.ts'
import { paced } from '../base/pace.ts'
import { startCaptureLibrary } from '../captures/capture-library.ts'
import type { Box } from '../desktop/desktop.ts'
import { originOf, permitted, senderRefusal } from '../guards/web-guard.ts'
import { vaultCaps } from '../handlers/capture-library.ts'
import { setLoginItem } from '../handlers/settings.ts'
import { mayDuplicate } from '../hdr-capture/capture-screen.ts'
import { isHdrCaptureAvailable } from '../hdr-capture/screen-duplication.ts'
import { ensureDataDirs } from '../install/base-data-folder.ts'
import { identity } from '../install/install-identity.ts'
import { startThumbSweeps } from '../media/pictures/thumb-cache.ts'
import { serveMediaTo } from '../media/streaming/media-server.ts'
import { hooksInstall } from '../vault/agents/hooks.ts'
import { maybeAutoInstallMcp } from '../vault/agents/mcp-entries.ts'
import { lookForShared } from '../vault/cloud/cloud-projects.ts'
import { checkClientFloor } from '../vault/cloud/update-required.ts'
import { linkToService, resumeProjects } from '../vault/index.ts'
import { startVault } from '../vault/start.ts'
import { startSearch } from '../vornide/start-search.ts'
import { createMainWindow } from '../windows/create-main-window.ts'
import { deliverLinkIn, deliverPathIn, hearOpenedAddresses } from '../windows/deep-links.ts'
import { installPreferencesWatchdog } from '../windows/developer-tools.ts'
import { registerExplorerOpenWith } from '../windows/explorer-menu.ts'
import { mainWindow, summonWindow, windowChanged } from '../windows/main-window.ts'
import { hearQuestions } from '../windows/relayed-questions.ts'
import { createTray } from '../windows/tray.ts'
import type { Opened } from './open-once.ts'
import { registerChannels } from './page-handlers.ts'
import { appPages } from './page-source.ts'
import { endInOrder } from './quit.ts'
import { restartAtOtherCloud } from './restart-at-other-cloud.ts'
import { restartWhenRebuilt } from './restart-when-rebuilt.ts'
import { newRun, type Run } from './run.ts'
import { shareCliScript } from './where-installed.ts'
import { endWithoutWindow } from './without-window.ts'

const FLOOR_CHECK_MS = 8000
const WIPE_MS = 10_000
/** What waits for the window to be seen waits no longer than this. */
const UNSEEN_MS = 20_000
const AFTER_RESUME_MS = 2000
const PROJECTS_MS = 4000
const HOOKS_MS = 6000

export { takeSecondStart } from '../windows/deep-links.ts'

/** Velloran starts: first what must stand before any page, then, in `whenReady`, the window and all that runs beside it. */
export async function start(opened: Opened): Promise<void> {
  const run = newRun(opened)
  inOrder(run, [
    ['way to the end', endInOrder],
    ['channels guarded', guardChannels],
    ['links claimed', claimLinks],
    ['vault started', startVault],
    ['media ready', serveMedia],
    ['channels registered', registerChannels],
    ['questions heard', ({ desktop }) => hearQuestions(desktop)],
  ])
  await run.desktop.ready
  whenReady(run)
}

function guardChannels({ desktop, page }: Run): void {
  desktop.channels.guard(senderRefusal(page.origin))
}

function serveMedia({ page, desktop }: Run): void {
  serveMediaTo((page.folder && desktop.facts.appOrigin) || page.origin)
  startThumbSweeps()
}

function claimLinks({ desktop }: Run): void {
  desktop.claimScheme(identity().protocol, ownWords(desktop.facts))
  hearOpenedAddresses(desktop)
}

/** The platform is there: the window comes as early as it can, then what runs beside it. */
function whenReady(run: Run): void {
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
  if (run.isDev) inOrder(run, [['own builds watched', followBuilds]])
  // Only whoever started it knows the address of the other one.
  if (process.env.VELLORAN_AGAIN) inOrder(run, [['cloud followed', followCloud]])
}

function followBuilds({ install, desktop }: Run): void {
  restartWhenRebuilt(install.applicationFolder, () => startAgain(desktop, 'built anew'))
}

function followCloud({ desktop }: Run): void {
  restartAtOtherCloud(() => startAgain(desktop, 'at another cloud now'))
}

function startAgain(desktop: Run['desktop'], why: string): void {
  console.log(`[main] ${why}: starting again`)
  desktop.relaunch()
  desktop.exit(0)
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

/** What can wait until the window was seen, so that it comes sooner. */
function startDeferred(run: Run): void {
  const from = msSinceBoot()
  bootStep('deferred startup begins')
  inOrder(run, [
    ['maybeAutoInstallMcp returned', maybeAutoInstallMcp],
    ['ensureSummonShortcut', seedSummonKeys],
    ['HDR capture probe', tellWayToCapture],
  ])
  bootStep(`deferred startup complete in ${msSinceBoot() - from}ms`)
  setTimeout(takeUpProjects, paced(PROJECTS_MS), run)
}

function seedSummonKeys({ desktop: { facts }, keys }: Run): void {
  const folder = advancedShortcutsDir(facts)
  ensureSummonShortcut(folder, facts, () => {
    void ensureHotkeysAgent(folder)
    keys.refreshAgents()
  })
}

/** So that the log says how this computer's screen is captured. */
function tellWayToCapture(): void {
  if (process.platform !== 'win32') return
  const forcedOff = process.env.VELLORAN_HDR_CAPTURE === '0'
  const path = mayDuplicate() ? 'desktop duplication' : 'the platform'
  process.stderr.write(`[HDR Capture] available=${isHdrCaptureAvailable()} forcedOff=${forcedOff} (path=${path})\n`)
}

function takeUpProjects(run: Run): void {
  inOrder(run, [
    // First, since a running service spares this process the index of what the projects' files hold.
    ['service linked', linkService],
    ['projects taken up', () => void resumeProjects()],
    // Whoever comes back to the window may have heard of a project that is shared with them.
    ['shared projects followed', () => windowChanged.on((_, what) => void (what === 'focused' && lookForShared()))],
  ])
  setTimeout(writeHooks, paced(HOOKS_MS), run)
}

function linkService({ install }: Run): void {
  const mayStart = process.env.VELLORAN_SERVICE_AUTOSTART !== '0'
  linkToService(mayStart ? shareCliScript(install) : null)
}

/** Has AI agents told what happens in their projects, through lines in their own settings. */
function writeHooks({ install }: Run): void {
  try {
    const done = hooksInstall(shareCliScript(install))
    for (const { name, outcome, note } of (done.ok && done.results) || []) {
      if (['written', 'failed', 'skipped'].includes(outcome)) {
        process.stderr.write(`[hooks] ${name}: ${outcome}${note ? ` (${note})` : ''}\n`)
      }
    }
  } catch (error) {
    process.stderr.write(`[hooks] not written: ${(error as Error).message}\n`)
  }
}
