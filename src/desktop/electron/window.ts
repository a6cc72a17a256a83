/*
 * Holds one Electron `BrowserWindow` together with the `ElectronPage` that drives its contents.
 * The constructor builds it from the options, puts on the chosen look, and hooks up its events,
 * which go to the owner as `changed` with one word for what happened. Orders come the other way
 * through `act`, which looks them up in a table of functions. The window may be destroyed at any
 * moment, so each public method checks for that first and then does nothing or answers that there
 * is none.
 */
import type { BrowserWindow, BrowserWindowConstructorOptions, WebPreferences } from 'electron'
import type { Bounds, Change, Window, WindowAct, WindowOptions } from '../desktop.ts'
import { ElectronPage } from './page.ts'
import { toImage } from './pictures.ts'
import { electron } from './platform.ts'

/** Before everything, also what fills the display. */
const OVER_ALL = 'screen-saver'

export class ElectronWindow implements Window {
  readonly page: ElectronPage
  readonly window: BrowserWindow
  readonly #isOverlay: boolean

  constructor(options: WindowOptions, preferences: WebPreferences) {
    const { bounds, least, background, icon, look } = options
    this.#isOverlay = look === 'overlay'
    // Later entries win: the look goes after `background`, so the see-through look on macOS keeps
    // its clear colour whatever was asked, and the fixed web preferences go after the caller's, so
    // those cannot change them.
    this.window = new (electron().BrowserWindow)({
      ...bounds,
      title: options.title,
      minWidth: least?.width,
      minHeight: least?.height,
      ...(icon && { icon: toImage(icon) }),
      ...(background && { backgroundColor: background }),
      show: options.shown === true,
      ...lookOf(look),
      webPreferences: {
        ...preferences,
        contextIsolation: true,
        sandbox: true,
        plugins: false,
        backgroundThrottling: false,
      },
    })
    if (this.#isOverlay) this.window.setAlwaysOnTop(true, OVER_ALL)
    this.page = new ElectronPage(this.window.webContents, options.rules ?? {}, options.keys ?? [])
    this.#tell(options)
    // Window messages exist on Windows only; their numbers come as strings, being keys of an
    // object.
    for (const [message, act] of Object.entries(options.messages ?? {})) {
      if (process.platform === 'win32') this.window.hookWindowMessage(Number(message), () => act())
    }
  }

  get is(): Window['is'] {
    const { window } = this
    if (window.isDestroyed()) return NOWHERE
    return {
      there: true,
      shown: window.isVisible(),
      minimised: window.isMinimized(),
      maximised: window.isMaximized(),
      focused: window.isFocused(),
      full: window.isFullScreen(),
    }
  }

  act(what: WindowAct): void {
    if (!this.window.isDestroyed()) ACTS[what](this.window)
  }
  place(bounds: Bounds): void {
    if (!this.window.isDestroyed()) this.window.setBounds(bounds)
  }
  onTop(yes: boolean): void {
    // An overlay returns to the level it was built with, not to the lower `floating`.
    if (!this.window.isDestroyed()) this.window.setAlwaysOnTop(yes, this.#isOverlay ? OVER_ALL : 'floating')
  }
  handle(): Uint8Array | undefined {
    return this.window.isDestroyed() ? undefined : this.window.getNativeWindowHandle()
  }

  #tell({ changed, mayClose }: WindowOptions): void {
    const { window } = this
    const tells = (what: Change) => () => changed?.(what)
    window.on('close', event => {
      // Without `mayClose`, or with any answer but `false`, it closes. `destroy` does not come by
      // here.
      if (mayClose?.() === false) event.preventDefault()
    })
    window.on('show', tells('shown'))
    window.on('focus', tells('focused'))
    window.on('blur', tells('blurred'))
    window.on('maximize', tells('maximised'))
    window.on('unmaximize', tells('restored'))
    // One that was maximised before it was minimised comes back maximised, and the event alone
    // would not tell which.
    window.on('restore', () => changed?.(window.isMaximized() ? 'maximised' : 'restored'))
    window.on('resize', tells('resized'))
    window.on('enter-full-screen', tells('full'))
    window.on('leave-full-screen', tells('unfull'))
    window.on('closed', tells('closed'))
    // Of people who sign out, only the windows are told on Windows.
    if (process.platform === 'win32') window.on('session-end', () => electron().app.quit())
  }
}

const NOWHERE = { there: false, shown: false, minimised: false, maximised: false, focused: false, full: false }

/**
 * Typed by `WindowAct`, so that an act without an entry does not compile.
 */
const ACTS: Record<WindowAct, (window: BrowserWindow) => void> = {
  show: window => window.show(),
  hide,
  focus: window => window.focus(),
  raise: window => window.moveTop(),
  restore: window => window.restore(),
  minimise: window => window.minimize(),
  maximise: window => window.maximize(),
  unmaximise: window => window.unmaximize(),
  full: window => window.setFullScreen(true),
  unfull: window => window.setFullScreen(false),
  close: window => window.close(),
  destroy: window => window.destroy(),
}

/** On macOS, a hidden window that fills the display would leave a black one behind. */
function hide(window: BrowserWindow): void {
  // Leaving full screen takes a while on macOS, so hiding waits for its end. The listener is there
  // before the change begins, and `once` keeps it from hiding the window at a later leaving.
  if (process.platform === 'darwin' && window.isFullScreen()) {
    window.once('leave-full-screen', () => window.hide())
    window.setFullScreen(false)
  } else window.hide()
}

function lookOf(look: WindowOptions['look']): BrowserWindowConstructorOptions {
  if (look === 'framed') return {}
  if (look === 'plain') return { frame: false }
  if (look === 'overlay') {
    // One that must not be larger than the screen begins below the menu bar on macOS.
    const place = { enableLargerThanScreen: true, skipTaskbar: true }
    const fixed = { resizable: false, movable: false, minimizable: false, maximizable: false }
    return { frame: false, thickFrame: false, hasShadow: false, transparent: true, ...place, ...fixed }
  }
  // What is neither framed, plain nor overlay gets a see-through material: acrylic here, vibrancy
  // on macOS.
  if (process.platform !== 'darwin') return { frame: false, roundedCorners: true, backgroundMaterial: 'acrylic' }
  return {
    frame: false,
    roundedCorners: true,
    transparent: true,
    backgroundColor: '#00000000',
    vibrancy: 'under-window',
    titleBarStyle: 'hidden',
    trafficLightPosition: { x: 16, y: 10 },
  }
}
