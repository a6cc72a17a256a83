// A program that stands for Electron's own, which can't be fetched everywhere: windows are plain objects here, and their pages
// run the bridge script alone. It throws where Electron does, and has nothing that the application does not use at its start.
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import Module, { createRequire } from 'node:module'
import { createServer } from 'node:net'
import { constants, homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { claimFolder } from '../../src/desktop/chromium/single-instance.ts'
import { newPage } from './imitated-page.ts'

/**
 * Has no value in this code: it must be put in from outside, and names the module through which
 * `begin` calls the C library.
 */
declare const KOFFI: string
/** The browser takes its time, and the application loads its parts meanwhile. */
const READY_MS = 500

type Call = (...given: unknown[]) => unknown
type Prevented = { preventDefault(): void; prevented: boolean }

const program = process.argv[1]!
const words = process.argv.slice(2)
const resources = join(dirname(program), 'resources')
const isPackaged = existsSync(join(resources, 'app'))
Object.defineProperty(process.versions, 'electron', { value: '45.0.0' })
process.execPath = program

const load = createRequire(import.meta.url)
/**
 * Kept because `process.exit` is replaced below by `app.exit`, which itself needs a way to end the
 * process for good.
 */
const { reallyExit } = process as unknown as { reallyExit(code: number): never }
let isReady = false
let isLocked: ReturnType<typeof claimFolder> | undefined
let isQuitting = false
/**
 * Arguments for a successor; while undefined, `end` starts none.
 */
let again: string[] | undefined

/**
 * Each caller passes the condition that must hold, so the same check serves calls that must come
 * before readiness and calls that must come after it.
 */
const only = (allowed: boolean, what: string, when: string) => {
  if (!allowed) throw new Error(`${what} can only be called ${when} app is ready`)
}
/**
 * `preventDefault` writes through `this`, so a listener has to call it on the event and not as a
 * detached function.
 */
const event = (): Prevented => ({
  prevented: false,
  preventDefault() {
    this.prevented = true
  },
})

/**
 * `userData` is missing at first. The instance lock and the test socket read it from here
 * directly, without the fallback of `getPath`, so the application must set it before either is
 * used.
 */
const paths: Record<string, string> = { home: homedir(), appData: join(homedir(), '.config') }
const nothing = () => {}
const switches: string[] = []

const app = Object.assign(new EventEmitter(), {
  isPackaged,
  getVersion: () => '0.1.0',
  setName: nothing,
  setAppUserModelId: nothing,
  setAsDefaultProtocolClient: nothing,
  setLoginItemSettings: nothing,
  // Only notes the arguments; the new process starts in `end`, once this one is really leaving.
  // Without arguments it gets the same words as this one.
  relaunch({ args = words } = {}): void {
    again = args
  },
  commandLine: { appendSwitch: (name: string) => void switches.push(name) },
  disableHardwareAcceleration: () => only(!isReady, 'app.disableHardwareAcceleration()', 'before'),
  getLoginItemSettings: () => ({ wasOpenedAtLogin: false }),
  getPath: (name: string) => paths[name] ?? join(homedir(), name),
  setPath(name: string, path: string) {
    if (!existsSync(path)) throw new Error(`Failed to set path: ${path}`)
    paths[name] = path
  },
  whenReady: () => new Promise<void>(ready => (isReady ? ready() : app.once('ready', ready))),
  // The words and the additional data travel as JSON to whoever holds the folder. The holder's
  // `heard` waits for readiness before it emits, so an early second start is not lost. Sorting is
  // stable within each group: `a --b c` arrives as `--b a c`.
  requestSingleInstanceLock(additional: unknown = null): boolean {
    const heard = ([text]: string[]) => {
      const { argv, data } = JSON.parse(text!) as { argv: string[]; data: unknown }
      // The order is not kept: switches go before what is none.
      const sorted = [...argv].sort((a, b) => Number(b.startsWith('--')) - Number(a.startsWith('--')))
      void app.whenReady().then(() => app.emit('second-instance', event(), [program, ...sorted], '/', data))
    }
    isLocked = claimFolder(paths.userData!, [JSON.stringify({ argv: words, data: additional })], heard)
    return isLocked.first
  },
  // Runs in stages, each of which can stop it: a listener of `before-quit`, a window that refuses
  // to close, then a listener of `will-quit`. A refusing window stays in `windows`, so the size
  // checked a moment later is not zero and the process goes on.
  quit() {
    if (isQuitting) return
    isQuitting = !told('before-quit')
    if (!isQuitting) return
    for (const window of windows) window.close()
    // A page may take its time to leave.
    setImmediate(() => windows.size === 0 && !told('will-quit') && end(0))
  },
  /** Without the notices. Before the application is ready the process ends at once, afterwards a moment later. */
  exit(code = 0) {
    if (!isReady) reallyExit(code)
    // `destroy` skips the `close` event, so no window can refuse here as it can in `quit`.
    for (const window of [...windows]) window.destroy()
    setImmediate(end, code)
  },
})
/**
 * Listeners run synchronously within `emit`, so the answer is known on return. A `preventDefault`
 * called after an await comes too late to count.
 */
const told = (name: string): boolean => {
  const asked = event()
  app.emit(name, asked)
  return asked.prevented
}
/**
 * The lock is released before the successor starts, or that one could find the folder still
 * claimed. `reallyExit` does not emit `exit` by itself, hence the line before it.
 */
function end(code: number): void {
  isLocked?.release()
  if (again) spawn(program, again, { stdio: 'ignore' })
  process.emit('exit', code)
  reallyExit(code)
}
// Once the application is ready, a call to `process.exit` therefore returns to its caller, and the
// process ends on a later turn of the event loop.
process.exit = app.exit as typeof process.exit

const ipcMain = Object.assign(new EventEmitter(), {
  handlers: new Map<string, Call>(),
  // One handler for each channel; the page's `invoke` looks them up in this map when it is called.
  handle(channel: string, handler: Call) {
    if (this.handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this.handlers.set(channel, handler)
  },
})

/**
 * Keyed by scheme without the colon, which is how `loadURL` in the page looks them up.
 */
const schemes = new Map<string, (request: { url: string }) => Response | Promise<Response>>()
const protocol = {
  registerSchemesAsPrivileged: () => only(!isReady, 'protocol.registerSchemesAsPrivileged()', 'before'),
  handle(scheme: string, answer: (request: { url: string }) => Response) {
    only(isReady, 'protocol.handle()', 'after')
    schemes.set(scheme, answer)
  },
}

const windows = new Set<BrowserWindow>()
class BrowserWindow extends EventEmitter {
  readonly webContents
  readonly #state = { shown: false, focused: false, minimised: false, maximised: false, full: false }
  #isGone = false

  constructor(options: { show: boolean; webPreferences: { preload: string } }) {
    super()
    only(isReady, 'new BrowserWindow()', 'after')
    this.webContents = newPage(options.webPreferences.preload, { ipcMain, schemes })
    windows.add(this)
    if (options.show) this.show()
  }
  /**
   * Guards whatever touches the window's state, so use after `destroy` throws. `isDestroyed` goes
   * around it, since it must still answer then. Methods without an effect here call it for the
   * throw alone.
   */
  #there() {
    if (this.#isGone) throw new TypeError('Object has been destroyed')
    return this.#state
  }
  isDestroyed = () => this.#isGone
  isVisible = () => this.#there().shown
  isFocused = () => this.#there().focused
  isMinimized = () => this.#there().minimised
  isMaximized = () => this.#there().maximised
  isFullScreen = () => this.#there().full
  setAlwaysOnTop = () => void this.#there()
  moveTop = () => void this.#there()
  restore = () => void this.#there()
  focus() {
    this.#there().focused = true
    this.emit('focus')
  }
  show() {
    this.#there().shown = true
    this.emit('show')
    this.focus()
  }
  hide() {
    this.#there().shown = false
    this.emit('hide')
  }
  /**
   * A refusal also clears `isQuitting`, which calls off a quit in progress and lets a later `quit`
   * start afresh.
   */
  close() {
    this.#there()
    const asked = event()
    this.emit('close', asked)
    if (asked.prevented) isQuitting = false
    else this.destroy()
  }
  /**
   * Harmless when repeated. The window leaves the set before `closed` is emitted, so listeners
   * already see the remaining ones. After the last window the application quits by itself, unless
   * it is quitting already or somebody listens for `window-all-closed`.
   */
  destroy() {
    if (this.#isGone) return
    this.#isGone = true
    windows.delete(this)
    this.webContents.destroy()
    this.emit('closed')
    if (windows.size === 0 && !isQuitting && app.listenerCount('window-all-closed') === 0) app.quit()
  }
}

const shortcuts = new Map<string, () => void>()
class Tray extends EventEmitter {
  menu: Array<{ label?: string; click?(): void }> = []
  constructor() {
    super()
    only(isReady, 'new Tray()', 'after')
    // Puts itself where a test's expression can find it; a later tray takes the place of an
    // earlier one.
    imitated.tray = this
  }
  setToolTip(): void {}
  setContextMenu(menu: Tray['menu']): void {
    this.menu = menu
  }
  destroy(): void {
    imitated.tray = undefined
  }
}

const session = {
  asks: nothing as Call,
  checks: nothing as Call,
  cleared: [] as string[],
  // The handlers are only stored, so that a test can call them through `session` and see what they
  // answer.
  setPermissionRequestHandler: (answers: Call) => void (session.asks = answers),
  setPermissionCheckHandler: (answers: Call) => void (session.checks = answers),
  clearStorageData: async ({ storages }: { storages: string[] }) => void session.cleared.push(...storages),
}

const electron = {
  app,
  ipcMain,
  protocol,
  BrowserWindow,
  screen: { getPrimaryDisplay: () => ({ workArea: { x: 0, y: 0, width: 1366, height: 768 } }) },
  Tray,
  Menu: { buildFromTemplate: (template: unknown) => template, setApplicationMenu: nothing },
  crashReporter: { start() {} },
  nativeImage: { createFromBuffer: (bytes: Buffer) => ({ bytes }) },
  powerMonitor: new EventEmitter(),
  safeStorage: {
    isEncryptionAvailable: () => isReady,
    // The prefix has three characters, which `decryptString` cuts off again: `abc` becomes
    // `v10abc` and comes back as `abc`.
    encryptString: (text: string) => Buffer.from(`v10${text}`),
    decryptString: (bytes: Buffer) => bytes.toString().slice(3),
  },
  globalShortcut: {
    register(keys: string, act: () => void) {
      only(isReady, 'globalShortcut.register()', 'after')
      // Any number of the three modifiers, then one key: `CommandOrControl+Shift+K` and `F5` pass,
      // while `Ctrl+K` throws.
      if (!/^((CommandOrControl|Shift|Alt)\+)*(\w|F\d+|Space|Up|Down)$/.test(keys))
        throw new TypeError('conversion failure')
      shortcuts.set(keys, act)
      return true
    },
    isRegistered: (keys: string) => shortcuts.has(keys),
    unregisterAll: () => shortcuts.clear(),
  },
  session: {
    // A getter, so that readiness is checked at each access and not when this object is built,
    // which is before it.
    get defaultSession() {
      only(isReady, 'session.defaultSession', 'after')
      return session
    },
  },
}

/** What a test sees and does here, through the socket in the data folder. */
const imitated = { windows, tray: undefined as Tray | undefined, app, ipcMain, session, switches }

/** Answers each expression that is sent; all of `imitated` is at hand. */
function letPeopleIn(): void {
  const place = join(paths.userData!, 'person.sock')
  // A socket file left by an earlier run would make `listen` fail.
  rmSync(place, { force: true })
  createServer(socket => {
    socket
      .on('error', () => {})
      .once('data', async text => {
        // The names in `imitated` become parameters, so `windows.size` works as it stands. What is
        // thrown or rejected comes back as an object with `error`, and a result that JSON has no
        // text for as `null`.
        const run = new Function(...Object.keys(imitated), `return ${text}`)
        const answer = await Promise.resolve()
          .then(() => run(...Object.values(imitated)))
          .catch(error => ({ error: `${error}` }))
        socket.end(JSON.stringify(answer) ?? 'null')
      })
  })
    .listen(place)
    .unref()
}

const loading = Module as unknown as { _load(request: string, ...rest: unknown[]): unknown }
const usual = loading._load
// Has to be in place before `begin` loads the application, whose request for `electron` would
// otherwise go to the usual loader.
loading._load = (request, ...rest) => (request === 'electron' ? electron : usual.call(Module, request, ...rest))

async function begin(): Promise<void> {
  // Plain Node mode: options before the script are dropped, so `--x a.js b` leaves `a.js b` after
  // the program. It returns before the timer, so the application never becomes ready.
  if (process.env.ELECTRON_RUN_AS_NODE) {
    const script = words.findIndex(word => !word.startsWith('-'))
    process.argv = [program, ...words.slice(script)]
    await import(pathToFileURL(words[script]!).href)
    return
  }
  process.argv = [program, ...words]
  Object.assign(process, { resourcesPath: resources, ...(!isPackaged && { defaultApp: true }) })
  if (isPackaged) {
    const { main } = JSON.parse(readFileSync(join(resources, 'app', 'package.json'), 'utf8'))
    // A module is waited for, a script is not.
    if (main.endsWith('.cjs')) load(join(resources, 'app', main))
    else await import(pathToFileURL(join(resources, 'app', main)).href)
  } else {
    const own = resolve(words.find(word => !word.startsWith('-'))!)
    await import(pathToFileURL(own).href)
  }
  // Counted from when the application's entry has loaded, so its top-level code runs before
  // readiness however long it takes.
  setTimeout(() => {
    isReady = true
    // Chromium sets its own answers to signals: whoever listened before hears nothing any more.
    const answer = load(KOFFI).load('libc.so.6').func('void *signal(int number, void *answer)')
    // Null stands for the system's default action, which for these three signals ends the process.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) answer(constants.signals[signal], null)
    letPeopleIn()
    app.emit('ready')
  }, READY_MS)
}
void begin()
