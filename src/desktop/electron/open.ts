// The desktop behind Electron, which people use.
import { join, resolve } from 'node:path'
import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import { callsOfPages } from '../calls.ts'
import type { Caller, Desktop, DesktopSettings, Facts, Page, PermissionRule, Shell, TrayItem } from '../desktop.ts'
import { fitting } from '../desktop.ts'
import { ask, choose } from './boxes.ts'
import { screenToPicture, toImage, toPicture } from './pictures.ts'
import { electron } from './platform.ts'
import { applicationUpdater } from './updater.ts'
import { ElectronWindow } from './window.ts'

export function openElectronDesktop(settings: DesktopSettings): Desktop {
  const { app, globalShortcut, ipcMain, protocol, safeStorage, session } = electron()
  const { log = () => {}, bridgeInFrames = false, firstZoom = 1 } = settings
  begin(settings)
  const ready = app.whenReady().then(takeSignalsBack)
  const openedAddress = openedAddresses()
  const calls = callsOfPages(log)
  const windows = new Set<ElectronWindow>()
  /** What the process ends with, whatever else was said. */
  let ends: number | undefined
  /** Also those of closed windows, whose last messages may still come. */
  const pages = new WeakMap<WebContents, Page>()
  const callerOf = ({ senderFrame, sender }: IpcMainEvent | IpcMainInvokeEvent): Caller => ({
    ...(senderFrame && { address: senderFrame.url }),
    main: senderFrame?.parent === null,
    page: pages.get(sender)!,
  })
  ipcMain.handle('desktop:request', (event, channel, values) => calls.answer(callerOf(event), channel, values))
  ipcMain.on('desktop:send', (event, channel, values) => void calls.hear(callerOf(event), channel, values))
  ipcMain.on('desktop:ask', (event, channel, values) => {
    event.returnValue = calls.hear(callerOf(event), channel, values)
  })
  const notWritten = (error: Error) => log(`[clipboard] not written: ${error}`)
  const updater = app.isPackaged ? applicationUpdater(log) : undefined

  return {
    ready,
    facts: factsOf(settings),
    channels: calls.channels,
    shell,
    clipboard: {
      writeText: text => void electron().clipboard.writeText(text).catch(notWritten),
      writePicture(picture) {
        const { clipboard, ClipboardItem } = electron()
        const png = new Blob([new Uint8Array(picture.png())], { type: 'image/png' })
        clipboard.write([new ClipboardItem({ 'image/png': png })]).catch(notWritten)
      },
    },
    keyStore: {
      available: () => safeStorage.isEncryptionAvailable(),
      lock: text => safeStorage.encryptString(text),
      unlock: bytes => safeStorage.decryptString(Buffer.from(bytes)),
    },
    shortcuts: {
      claim: (keys, act) => areKeys(() => globalShortcut.register(keys, act)),
      holds: keys => areKeys(() => globalShortcut.isRegistered(keys)),
      dropAll: () => globalShortcut.unregisterAll(),
    },
    screen: {
      primary() {
        const { bounds, workArea, scaleFactor } = electron().screen.getPrimaryDisplay()
        return { bounds, workArea, scale: scaleFactor }
      },
      cursor: () => electron().screen.getCursorScreenPoint(),
      async capture(width, height) {
        const wanted = { types: ['screen' as const], thumbnailSize: { width, height } }
        const screens = await electron().desktopCapturer.getSources(wanted)
        const primary = `${electron().screen.getPrimaryDisplay().id}`
        const screen = screens.find(({ display_id }) => display_id === primary) ?? screens[0]
        return screen && screenToPicture(screen.thumbnail)
      },
    },
    ...(updater && { updater }),

    openWindow(options) {
      const { workArea } = electron().screen.getPrimaryDisplay()
      const bounds = options.look === 'overlay' ? options.bounds : fitting(options.bounds, workArea)
      const window = new ElectronWindow(
        { ...options, bounds },
        {
          preload: join(settings.pageScripts, `${options.bridge ?? 'no-bridge'}.electron.js`),
          nodeIntegrationInSubFrames: bridgeInFrames,
          zoomFactor: options.look === 'main' ? firstZoom : 1,
        },
      )
      windows.add(window)
      const { webContents } = window.window
      pages.set(webContents, window.page)
      webContents.on('preload-error', (_event, script, error) => log(`${script}: ${error.stack}`))
      window.window.on('closed', () => windows.delete(window))
      return window
    },
    windows: () => [...windows],
    focused: () => [...windows].find(window => window.is.focused),
    serveApp: answer => protocol.handle('app', ({ url }) => answer(url)),
    permit(allows) {
      // Pages play media that this computer serves.
      const rule: PermissionRule = asked => asked.name === 'loopback-network' || allows(asked)
      session.defaultSession.setPermissionRequestHandler((_page, name, answer, details) => {
        const media = 'mediaTypes' in details ? (details.mediaTypes ?? []) : []
        answer(rule({ name, address: details.requestingUrl, media, wanted: true }))
      })
      session.defaultSession.setPermissionCheckHandler((_page, name, origin, details) => {
        const media = details.mediaType ? [details.mediaType] : []
        return rule({ name, address: details.requestingUrl ?? origin, media, wanted: false })
      })
    },
    clearPages: () => session.defaultSession.clearStorageData({ storages: STORED }),
    ask: (box, over) => ask(box, over as ElectronWindow | undefined),
    choose: (choice, over) => choose(choice, over as ElectronWindow | undefined),
    tray({ picture, tip, menu, opened }) {
      const { Menu, Tray } = electron()
      const icon = new Tray(toImage(picture))
      icon.setToolTip(tip)
      icon.setContextMenu(Menu.buildFromTemplate(menu.map(menuItem)))
      // Linux has no double click on it, and its desktops differ in what opens it.
      if (process.platform === 'linux') icon.on('click', opened)
      else icon.on('double-click', opened)
      return icon
    },

    lock(launched) {
      // The words that the event itself has are in another order, among some of the browser's own.
      const isFirst = app.requestSingleInstanceLock({ words: process.argv.slice(1) })
      app.on('second-instance', (_event, _words, _folder, sent) => launched((sent as { words: string[] }).words))
      return isFirst
    },
    on: ((name: string, act: (...told: unknown[]) => void) => {
      if (name === 'address opened') openedAddress(act)
      else on(name, act)
    }) as Desktop['on'],
    setLoginItem(open, words) {
      if (process.platform !== 'linux') app.setLoginItemSettings({ openAtLogin: open, args: words })
    },
    claimScheme(scheme, [program, ...words]) {
      const claim = () => app.setAsDefaultProtocolClient(scheme, program, words)
      if (process.platform !== 'linux') claim()
      // There, this process waits for a script of the system's, which knows only what is installed.
      else if (app.isPackaged) setTimeout(claim, CLAIM_MS).unref()
    },
    quit: () => app.quit(),
    exit: (code => app.exit(ends ?? code)) as Desktop['exit'],
    relaunch(args = process.argv.slice(1)) {
      // The files of an AppImage are gone with the process.
      if (!settings.again) return app.relaunch({ args, execPath: process.env.APPIMAGE || process.execPath })
      ends = settings.again
      app.on('will-quit', event => {
        event.preventDefault()
        app.exit(ends)
      })
    },
  }
}

const CLAIM_MS = 5000
const STORED = [
  'localstorage' as const,
  'indexdb' as const,
  'shadercache' as const,
  'serviceworkers' as const,
  'cachestorage' as const,
]

/** All that must be said before the platform is ready. */
function begin({ name, folder, developing, softwareRendering, appId, unseen, end }: DesktopSettings): void {
  const { app, crashReporter, Menu, protocol } = electron()
  app.setName(name)
  app.setPath('userData', folder)
  crashReporter.start({ uploadToServer: false, compress: true })
  if (softwareRendering) app.disableHardwareAcceleration()
  if (appId && process.platform === 'win32') app.setAppUserModelId(appId)
  const switches = {
    'disable-background-timer-throttling': '',
    'disable-renderer-backgrounding': '',
    'disable-backgrounding-occluded-windows': '',
    'disk-cache-size': '134217728',
    // Pages play media that this computer serves.
    'disable-features': 'LocalNetworkAccessChecks',
    // Tests see and use the pages through it.
    ...(unseen && { 'remote-debugging-port': '0' }),
    ...(developing && { 'remote-debugging-port': '9222', 'remote-allow-origins': '*', 'disable-http-cache': '' }),
  }
  for (const [name, value] of Object.entries(switches)) app.commandLine.appendSwitch(name, value)
  const privileges = { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true }
  protocol.registerSchemesAsPrivileged([{ scheme: 'app', privileges }])
  // Its keys would work in every window, though nobody sees it. A Mac has no copying without a menu.
  if (process.platform !== 'darwin') Menu.setApplicationMenu(null)
  // The application lives on without a window.
  app.on('window-all-closed', () => {})
  if (end) {
    app.on('will-quit', event => {
      event.preventDefault()
      end(0)
    })
  }
}

function factsOf({ version, applicationFolder, resourcesFolder }: DesktopSettings): Facts {
  const { app } = electron()
  return {
    version,
    packaged: app.isPackaged,
    program: process.execPath,
    programWords: ownWords(),
    applicationFolder,
    resourcesFolder,
    needsBrowser: false,
    /** Known once the platform is ready. */
    get openedAtLogin() {
      return process.platform === 'darwin' && app.getLoginItemSettings().wasOpenedAtLogin
    },
    processes() {
      // Whoever looks at a page with its tools measures it without them.
      const pages = electron().webContents.getAllWebContents()
      const tools = new Set(pages.map(page => page.devToolsWebContents?.getOSProcessId()))
      const own = app.getAppMetrics().filter(({ pid }) => !tools.has(pid))
      return own.map(({ pid, memory }) => ({ id: pid, bytes: memory.workingSetSize * 1024 }))
    },
    folder: name => app.getPath(name === 'application data' ? 'appData' : name),
  }
}

/** Run from its sources, the application is an argument of the platform's own program. */
function ownWords(): string[] {
  const own = process.defaultApp && process.argv.slice(1).find(word => !word.startsWith('--'))
  return own ? [resolve(own)] : []
}

function on(name: string, act: (...told: unknown[]) => void): void {
  const { app, powerMonitor } = electron()
  if (name === 'before quit') app.on('before-quit', () => act())
  else if (name === 'will quit') app.on('will-quit', () => act())
  else if (name === 'activated') app.on('activate', () => act())
  else if (name === 'resumed') void app.whenReady().then(() => powerMonitor.on('resume', () => act()))
  else if (name === 'process lost') {
    app.on('child-process-gone', (_event, { type, reason, exitCode }) => act({ type, reason, code: exitCode }))
  }
}

/** On macOS. The one that started the application is told at once, and waits for whoever wants to know. */
function openedAddresses(): (act: (address: string) => void) => void {
  const early: string[] = []
  let tell = (address: string): unknown => early.push(address)
  electron().app.on('open-url', (event, address) => {
    event.preventDefault()
    tell(address)
  })
  return act => {
    tell = act
    for (const address of early.splice(0)) act(address)
  }
}

/** As it begins, the browser sets its own answer to a signal in the place of ours; set anew, ours counts again. */
function takeSignalsBack(): void {
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    const listeners = process.listeners(signal)
    process.removeAllListeners(signal)
    for (const listener of listeners) process.on(signal, listener)
  }
}

/** People choose keys by names that Electron may not know, and it throws then. */
function areKeys(ask: () => boolean): boolean {
  try {
    return ask()
  } catch {
    return false
  }
}

function menuItem(item: TrayItem): Electron.MenuItemConstructorOptions {
  return item === 'line' ? { type: 'separator' } : { label: item.label, click: () => item.act() }
}

const shell: Shell = {
  openAddress: address => electron().shell.openExternal(address),
  async openPath(path) {
    const problem = await electron().shell.openPath(path)
    if (problem) throw new Error(problem)
  },
  showInFolder: path => electron().shell.showItemInFolder(path),
  trash: path => electron().shell.trashItem(path),
  async thumbnail(path, side) {
    // Linux keeps none.
    if (process.platform === 'linux') return undefined
    return toPicture(await electron().nativeImage.createThumbnailFromPath(path, { width: side, height: side }))
  },
  async icon(path) {
    // There is no large one on macOS.
    const size = process.platform === 'darwin' ? 'normal' : 'large'
    return toPicture(await electron().app.getFileIcon(path, { size }))
  },
  shortcutTarget(path) {
    if (process.platform !== 'win32') return undefined
    try {
      return electron().shell.readShortcutLink(path).target
    } catch {
      return undefined
    }
  },
}
