import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { bootPaint } from '../app/boot-look.ts'
import { bootStep } from '../app/boot-steps.ts'
import { advancedShortcutsDir } from '../app/command-shortcuts.ts'
import { wasUpdatedHidden } from '../app/self-update.ts'
import { applyZoom, DEFAULT_ZOOM, showZoom, ZOOM_STEP } from '../app/zoom.ts'
import { paced } from '../base/pace.ts'
import type { Change, Desktop, Facts, KeyRule, PageRules, Window } from '../desktop/desktop.ts'
import { frameMayGo, originOf, windowMayGo } from '../guards/web-guard.ts'
import { noteTouched } from '../handlers/capture.ts'
import { identity } from '../install/install-identity.ts'
import { appIcon } from './app-icon.ts'
import {
  forceForeground,
  isQuitting,
  mainWindow,
  maximisedChanged,
  pageLeft,
  setMainWindow,
  summonFromOutside,
  windowChanged,
} from './main-window.ts'
import { connectingPage, type PageLoading, pageLoading } from './page-loading.ts'

const SETTLED_MS = 800
const STUCK_MS = 15_000
const AFTER_CRASH_MS = 500
const FIRST_REBUILD_MS = 1000
const LAST_REBUILD_MS = 30_000
/** So many launches that fail from the start on tell that none will succeed. */
const IMPOSSIBLE = 2

/** The version of the way in which other programs summon the window: by posting it this message. */
const SUMMON_PROTOCOL = 'summon1'
const SUMMON_MESSAGE = 0xba11
const HANDLE_FILE = 'main-window.hwnd'

type MainWindowNeeds = {
  desktop: Desktop
  /** Where the page is. */
  address: string
  openInBrowser(address: string): void
  /** The window has been seen for a moment: what waited for that can start. */
  settled(): void
  /** The page has finished loading. */
  pageUp(): void
  /** The platform gave no window, and never did: some have none to give. Without it the window is tried for ever. */
  impossible: (() => void) | undefined
  /** Hears what the page writes to its console. */
  said?: PageRules['said']
}

let rendererLaunchFailures = 0
let hasOpened = false

/** Opens the main window; its page comes by and by, however long that takes. */
export function createMainWindow(needs: MainWindowNeeds): void {
  const { desktop, address } = needs
  const { facts } = desktop
  const handleFolder = advancedShortcutsDir(facts)
  const connecting = connectingPage(address, bootPaint())
  const loading = pageLoading({ page: () => window.page, address, connecting, painted })
  const own = { loading, painted: false, awaited: false }
  let toShow = !startsHidden(facts)

  const window: Window = desktop.openWindow({
    title: identity().productName,
    bounds: { width: 1200, height: 860 },
    least: { width: 200, height: 600 },
    look: 'main',
    icon: appIcon(facts.applicationFolder, 256),
    shown: toShow ? 'soon' : false,
    bridge: 'page',
    keys: mainWindowKeys(() => window),
    rules: pageRules(needs, loading, () => window),
    mayClose() {
      if (!isQuitting()) window.act('hide')
      return isQuitting()
    },
    changed,
    messages: { [SUMMON_MESSAGE]: () => setImmediate(summonFromOutside) },
  })
  setMainWindow(Object.assign(own, { window }))
  writeHandleFile(handleFolder, window)
  loading.showConnecting()

  function painted(isReal: boolean): void {
    own.painted = true
    hasOpened = true
    if (isReal) needs.pageUp()
    showZoom(window.page)
    if (toShow || own.awaited) showFirst()
  }
  /** The first thing that people see; whoever summoned the window meanwhile gets it before all others. */
  function showFirst(): void {
    const { awaited } = own
    toShow = false
    own.awaited = false
    bootStep('WINDOW VISIBLE (first paint)')
    window.act('show')
    setTimeout(needs.settled, SETTLED_MS)
    window.onTop(true)
    window.onTop(false)
    window.act('focus')
    if (awaited) void forceForeground(window)
  }
  function changed(what: Change): void {
    windowChanged.tell(window.page.id, what)
    if (what === 'shown' || what === 'focused') writeHandleFile(handleFolder, window)
    if (what === 'maximised' || what === 'restored') maximisedChanged.tell(what === 'maximised')
    if (what !== 'closed') return
    loading.end()
    pageLeft.tell(window.page.id)
    if (mainWindow() === window) setMainWindow(undefined)
    dropHandleFile(handleFolder)
  }
}

/** After an update that was installed while nobody saw the window, and when the application starts with the computer. */
function startsHidden({ openedAtLogin }: Facts): boolean {
  return wasUpdatedHidden() || openedAtLogin || process.argv.includes('--hidden')
}

/** The keys of the main window that its page never sees. The first that fits acts. */
function mainWindowKeys(window: () => Window): KeyRule[] {
  const reload = (fresh: boolean) => () => window().page.reload(fresh)
  const zoomTo = (factor: number) => applyZoom(window().page, factor)
  const zoomBy = (step: number) => () => zoomTo(window().page.zoom + step)
  const tools = () => {
    window().page.toolsOpen = !window().page.toolsOpen
  }
  return [
    { key: 'f5', act: reload(true) },
    { key: 'f12', act: tools },
    { key: 'i', ctrl: true, shift: true, act: tools },
    { key: 'w', ctrl: true, act: () => window().act('hide') },
    { key: '=', ctrl: true, act: zoomBy(ZOOM_STEP) },
    { key: '+', ctrl: true, act: zoomBy(ZOOM_STEP) },
    { key: '-', ctrl: true, act: zoomBy(-ZOOM_STEP) },
    { key: '0', ctrl: true, act: () => zoomTo(DEFAULT_ZOOM) },
    { key: 'r', ctrl: true, shift: true, act: reload(true) },
    { key: 'r', ctrl: true, act: reload(false) },
  ]
}

function pageRules(needs: MainWindowNeeds, loading: PageLoading, window: () => Window): PageRules {
  const origin = originOf(needs.address)
  return {
    ...loading.rules,
    ...recovery(needs, loading, window),
    said: needs.said,
    touched: () => noteTouched(window().page.id),
    started(address) {
      loading.rules.started(address)
      // The page stays where it is when it may not go there.
      if (windowMayGo(address, origin)) pageLeft.tell(window().page.id)
    },
    newWindow: needs.openInBrowser,
    mayGo(address, main) {
      if (main ? windowMayGo(address, origin) : frameMayGo(address, origin)) return true
      if (main) {
        needs.openInBrowser(address)
        // One that leaves while it loads never finishes, and would leave again each time that it is asked for.
        loading.rules.ready()
      } else console.warn(`[frames] refused a frame's navigation to ${address.slice(0, 120)}`)
      return false
    },
  }
}

/** What is done when the page's process ends or hangs. */
function recovery(
  needs: MainWindowNeeds,
  loading: PageLoading,
  window: () => Window,
): Pick<PageRules, 'gone' | 'stuck'> {
  let patience: NodeJS.Timeout | undefined
  return {
    gone(reason, code) {
      console.error(`[desktop] Renderer process gone: reason=${reason} exitCode=${code}`)
      clearTimeout(patience)
      if (reason === 'clean-exit') return
      loading.lost()
      pageLeft.tell(window().page.id)
      if (reason === 'launch-failed') return rebuildLater(needs, window())
      setTimeout(() => {
        if (!window().is.there) return
        console.log('[desktop] Auto-reloading after renderer crash')
        window().page.reload()
      }, paced(AFTER_CRASH_MS))
    },
    stuck(yes) {
      clearTimeout(patience)
      if (!yes) return console.log('[desktop] Renderer responsive again')
      console.warn('[desktop] Renderer became unresponsive, 15s grace before forced recovery')
      patience = setTimeout(() => {
        if (!window().is.there) return
        console.error('[desktop] Renderer still unresponsive after 15s, forcing renderer restart')
        window().page.crash()
      }, paced(STUCK_MS))
    },
  }
}

/** A process that can't even start is no matter of the page: the whole window is made anew. */
function rebuildLater(needs: MainWindowNeeds, window: Window): void {
  rendererLaunchFailures++
  if (!hasOpened && rendererLaunchFailures === IMPOSSIBLE && needs.impossible) {
    needs.impossible()
    return
  }
  const delay = Math.min(FIRST_REBUILD_MS * 2 ** (rendererLaunchFailures - 1), LAST_REBUILD_MS)
  console.error(`[desktop] Renderer LAUNCH-FAILED #${rendererLaunchFailures}, rebuilding the window in ${delay}ms`)
  setMainWindow(undefined)
  window.act('destroy')
  setTimeout(() => {
    if (mainWindow() || isQuitting()) return
    console.error(`[desktop] rebuilding window (attempt ${rendererLaunchFailures + 1})`)
    createMainWindow(needs)
  }, paced(delay))
}

/** Tells other programs, on Windows, where to find the main window. */
function writeHandleFile(folder: string, window: Window): void {
  try {
    const handle = process.platform === 'win32' && window.handle()
    if (!handle) return
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, HANDLE_FILE), `${handleNumber(handle)}:${process.pid}:${SUMMON_PROTOCOL}`)
  } catch {}
}

function handleNumber(handle: Uint8Array): bigint {
  const bytes = Buffer.from(handle)
  return bytes.length >= 8 ? bytes.readBigUInt64LE() : BigInt(bytes.readUInt32LE())
}

function dropHandleFile(folder: string): void {
  try {
    rmSync(join(folder, HANDLE_FILE), { force: true })
  } catch {}
}
