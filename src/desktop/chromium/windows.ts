// All windows and the browser that shows them. When it is lost, another one takes its place.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Calls } from '../calls.ts'
import { type DesktopSettings, type Display, fitting, type PermissionRule, type WindowOptions } from '../desktop.ts'
import { appOrigin, fromBrowser } from './addresses.ts'
import { Browser } from './browser.ts'
import type { Session } from './protocol.ts'
import { ChromiumWindow, type Ground } from './window.ts'

const PATIENCE_MS = 5000
/** A browser that is lost so often in a short time won't get better by being started once more. */
const LOSSES = 3
const SHORT_MS = 60_000
const STARTS = 20
const START_AGAIN_MS = 250
/** The browser places its first window a little inside the corner, and some systems draw a title bar around it. */
const AROUND = 40
const USUAL_DISPLAY = { x: 0, y: 0, width: 1920, height: 1080 }
const STORED = 'local_storage,indexeddb,shader_cache,service_workers,cache_storage'

/** What pages can ask for, as the browser names it and as the rule knows it. */
const KNOWN: Array<[browsers: string, name: string, media?: string]> = [
  ['clipboard-write', 'clipboard-sanitized-write'],
  ['clipboard-read', 'clipboard-read'],
  ['camera', 'media', 'video'],
  ['microphone', 'media', 'audio'],
  ['notifications', 'notifications'],
  ['geolocation', 'geolocation'],
  ['midi', 'midi'],
  ['storage-access', 'storage-access'],
  ['idle-detection', 'idle-detection'],
  ['local-fonts', 'local-fonts'],
  ['window-management', 'window-management'],
  ['display-capture', 'display-capture'],
]

export class Windows {
  app: ((address: string) => Response | Promise<Response>) | undefined
  display: Display = { bounds: USUAL_DISPLAY, workArea: USUAL_DISPLAY, scale: 1 }
  readonly #settings: DesktopSettings
  readonly #lost: (code: number) => void
  readonly #open = new Set<ChromiumWindow>()
  readonly #permitted = new Map<string, Promise<void>>()
  #rule: PermissionRule = () => false
  #browser: Browser | undefined
  #displaySeen: Promise<void> | undefined
  #losses: number[] = []
  #failedStarts = 0
  #beginsShown: boolean
  #ending = false

  /** `lost` is told when the browser ended and nobody had asked for it. */
  constructor(settings: DesktopSettings, lost: (code: number) => void) {
    if (!settings.unseen && !hasDisplay()) throw new Error('there is no display')
    this.#settings = settings
    this.#beginsShown = settings.startsShown ?? false
    this.#lost = lost
  }

  /** As styles name it. */
  colourScheme(): string {
    return this.#settings.look?.() ?? 'light dark'
  }

  /** The first opened first. */
  all(): ChromiumWindow[] {
    return [...this.#open]
  }

  /** A box over another window gets the focus in its place, or it would be lost behind that. */
  open(options: WindowOptions, calls: Calls, over?: ChromiumWindow): ChromiumWindow {
    const window = new ChromiumWindow(this.#ground(calls), options, over)
    this.#open.add(window)
    return window
  }

  /** The browser takes a moment: started early, it is there when the first window is wanted. */
  start(): Browser {
    if (this.#browser) return this.#browser
    const { name, folder, unseen = false, developing = false, softwareRendering = false } = this.#settings
    const withWindow = this.#beginsShown
    this.#beginsShown = false
    const firstZoom = this.#settings.firstZoom
    const own = { name, folder: join(folder, 'browser'), unseen, withWindow, developing, softwareRendering, firstZoom }
    const browser = new Browser({ ...own, colourScheme: () => this.colourScheme() }, ({ id, ...news }) => {
      // Displays come and go while nobody looks.
      if (news.focused) void this.#lookAtDisplays(browser).catch(() => {})
      for (const window of this.all()) {
        if (window.isIn({ id })) {
          window.told(news)
          if (news.focused)
            this.all()
              .findLast(({ over }) => over === window)
              ?.act('focus')
        } else if (news.focused) window.told({ focused: false })
      }
    })
    this.#browser = browser
    this.#permitted.clear()
    this.#follow(browser)
    return browser
  }

  permit(rule: PermissionRule): void {
    this.#rule = rule
    this.#permitted.clear()
  }

  async clearPages(): Promise<void> {
    const browser = this.start()
    const origins = new Set([appOrigin, ...this.#permitted.keys()])
    const { id, session } = await browser.newHidden()
    for (const origin of origins) await session.send('Storage.clearDataForOrigin', { origin, storageTypes: STORED })
    browser.session.tell('Target.closeTarget', { targetId: id })
  }

  async end(): Promise<void> {
    this.#ending = true
    await this.#browser?.close()
  }

  #follow(browser: Browser): void {
    const { session, ended } = browser
    let isUp = false
    session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      for (const { page } of this.all()) if (page.isIn(targetId)) page.crashed(status.replace('_', '-'), errorCode)
    })
    session.on('Target.targetDestroyed', ({ targetId }) => {
      for (const window of this.all()) if (window.page.isIn(targetId)) window.closedByPerson()
    })
    this.#displaySeen = this.#lookAtDisplays(browser).then(
      () => {
        isUp = true
      },
      () => {},
    )
    void ended.then(({ code }) => this.#browserEnded(browser, code, isUp))
  }

  async #lookAtDisplays({ session }: Browser): Promise<void> {
    const { screenInfos } = await session.send('Emulation.getScreenInfos')
    const screen = screenInfos.find(({ isPrimary }) => isPrimary) ?? screenInfos[0]
    if (screen) this.display = displayOf(screen)
  }

  #browserEnded(browser: Browser, code: number | null, wasUp: boolean): void {
    if (this.#ending || this.#browser !== browser) return
    this.#browser = undefined
    this.#failedStarts = wasUp ? 0 : this.#failedStarts + 1
    // The one before it may need a moment to leave the folder of its data.
    if (!wasUp && this.#failedStarts < STARTS) this.#openAgain(START_AGAIN_MS)
    // The person ended it, with all of its windows.
    else if (wasUp && code === 0) for (const window of this.all()) window.closedByPerson()
    else {
      this.#lost(code ?? -1)
      const now = performance.now()
      this.#losses = [...this.#losses.filter(at => at > now - SHORT_MS), now]
      if (this.#losses.length < LOSSES) this.#openAgain()
      else for (const window of this.all()) window.failed()
    }
  }

  #openAgain(afterMs = 0): void {
    for (const window of this.all()) window.openAgain(afterMs)
  }

  #ground(calls: Calls): Ground {
    const {
      name,
      pageScripts,
      patienceMs = PATIENCE_MS,
      bridgeInFrames = false,
      unseen = false,
      log = () => {},
    } = this.#settings
    const script = (file: string) => readFileSync(join(pageScripts, `${file}.chromium.js`), 'utf8')
    return {
      browser: () => this.start(),
      patienceMs,
      fitting: async bounds => {
        await this.#displaySeen
        const { width, height } = this.display.workArea
        return fitting(bounds, { width: width - AROUND, height: height - AROUND })
      },
      tabSettings: ({ bridge, title }) => ({
        title,
        calls,
        scripts: { pageWorld: script('page-world'), watch: script('watch'), bridge: bridge && script(bridge) },
        bridgeInFrames,
        unseen,
        serveApp: address => this.app?.(address),
        permit: address => this.#permitPagesOf(address),
        log,
      }),
      hidden: window => {
        this.#closeBoxesOf(window)
        if (!unseen) process.stdout.write(`${name} goes on without a window. Start it again to see it.\n`)
      },
      closed: window => {
        this.#open.delete(window)
        this.#closeBoxesOf(window)
      },
      notOpened: (window, error) => {
        if (this.#ending || !this.#browser) return
        log(`no window: ${error.message}`)
        window.failed()
      },
    }
  }

  /** Left open, they would lie behind the window when it comes back, and its page would wait for them. */
  #closeBoxesOf(window: ChromiumWindow): void {
    for (const box of this.all()) if (box.over === window) box.act('destroy')
  }

  async #permitPagesOf(address: string): Promise<void> {
    const { origin } = new URL(address)
    if (origin === 'null') return
    const settled = this.#permitted.get(origin) ?? settlePermissions(this.start().session, origin, this.#rule)
    this.#permitted.set(origin, settled)
    await settled
  }
}

/** A browser asks nobody from outside: the rule is asked for each name ahead, before the first page of an origin. */
async function settlePermissions(browser: Session, origin: string, rule: PermissionRule): Promise<void> {
  const settled = KNOWN.map(([browsers, name, media]) => {
    const may = rule({ name, address: fromBrowser(`${origin}/`), media: media ? [media] : [], wanted: false })
    const setting = may ? 'granted' : 'denied'
    // A browser of another version may not know the name.
    return browser.send('Browser.setPermission', { origin, permission: { name: browsers }, setting }).catch(() => {})
  })
  await Promise.all(settled)
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

type ScreenInfo = Record<
  'left' | 'top' | 'width' | 'height' | 'availLeft' | 'availTop' | 'availWidth' | 'availHeight' | 'devicePixelRatio',
  number
>

function displayOf(screen: ScreenInfo): Display {
  return {
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    scale: screen.devicePixelRatio,
  }
}
