// The browser's process, and the pages that are opened in it.
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import type { Bounds } from '../desktop.ts'
import { findBrowser } from './find-browser.ts'
import { keepZoom, prepareProfile } from './profile.ts'
import { Pipe, type Session } from './protocol.ts'
import { Keeper, type SeenWindow, type WindowState } from './window-keeper.ts'

type BrowserSettings = {
  name: string
  /** The browser's own data. */
  folder: string
  unseen: boolean
  /** Somebody is about to want a window: one opens along with the browser, which is sooner. */
  withWindow: boolean
  developing: boolean
  softwareRendering: boolean
  /** How large pages are drawn before anybody said so. */
  firstZoom: number | undefined
  /** Light or dark, as styles name it. */
  colourScheme(): string
}
/** One page as the browser has it; without a window nobody can see it. */
export type Target = { id: string; session: Session; window?: Promise<SeenWindow> }

/** Wider than any title bar. */
const BLANK = ' '.repeat(1000)
/**
 * Each new page starts at an address of its own, by which it is known, and has nothing on it. Until it has a title, the
 * title bar of the browser's first window shows "_" and the address up to the question mark: both of its ends are blank
 * there, and the rest has no room.
 */
const START = `data:${BLANK}text/html;${BLANK}_?desktop-`
const startOf = (name: string | number, title: string, colourScheme: string, background = ''): string =>
  `${START}${name},${encodeURIComponent(`<title>${title}</title><meta name=color-scheme content="${colourScheme}"><body bgcolor="${background}">`)}`
export const isStart = (address: string): boolean => address.startsWith(START)

/** For the first moments of its life the browser opens no page without a window. */
const HIDDEN_TRIES = 500
const HIDDEN_WAIT_MS = 20
const SCRIPT_MS = 1000

export class Browser {
  readonly session: Session
  /** How it ended: by itself, or because it crashed. */
  readonly ended: Promise<{ code: number | null }>
  readonly keeper: Keeper
  readonly #folder: string
  readonly #process: ChildProcess
  readonly #pipe: Pipe
  readonly #awaited = new Map<string, (target: Target) => void>()
  readonly #closing = new Map<string, () => void>()
  readonly #name: string
  readonly #colourScheme: () => string
  #opened = 0
  /** The window that opened along with the browser, until it is wanted. */
  #first: Promise<Target> | undefined

  constructor(settings: BrowserSettings, told: ConstructorParameters<typeof Keeper>[1]) {
    const program = findBrowser()
    if (!program) throw new Error('no Chromium, Chrome or Edge is installed')
    mkdirSync(settings.folder, { recursive: true })
    prepareProfile(settings.folder, settings.firstZoom)
    this.#folder = settings.folder
    this.#name = settings.name
    this.#colourScheme = settings.colourScheme
    const first = startOf('first', settings.name, settings.colourScheme())
    if (settings.withWindow) this.#first = new Promise(resolve => this.#awaited.set(first, resolve))
    const words = [...wordsFor(settings), settings.withWindow ? `--app=${first}` : '--no-startup-window']
    this.#process = spawn(program, words, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
    this.ended = new Promise(resolve => {
      this.#process.once('exit', code => resolve({ code }))
      this.#process.once('error', () => resolve({ code: null }))
    })
    this.#pipe = new Pipe(this.#process.stdio[3] as Writable, this.#process.stdio[4] as Readable, this.ended)
    this.session = this.#pipe.browser
    this.keeper = new Keeper(this.#whileItRuns(this.#worker()), told)
    // New pages stand still until somebody has prepared them.
    this.session.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }, { type: 'service_worker' }],
    })
    this.session.tell('Target.setDiscoverTargets', { discover: true })
    this.session.on('Target.targetDestroyed', ({ targetId }) => {
      this.#closing.get(targetId)?.()
      this.#closing.delete(targetId)
    })
    this.session.tell('Extensions.loadUnpacked', { path: Keeper.write(settings.folder) })
  }

  async newWindow(bounds: Partial<Bounds>, state: WindowState, background = ''): Promise<Target> {
    const first = state === 'normal' && this.#first
    if (first) return this.#claimFirst(await this.#whileItRuns(first), bounds)
    const url = startOf(++this.#opened, this.#name, this.#colourScheme(), background)
    const target = new Promise<Target>(resolve => this.#awaited.set(url, resolve))
    const window = this.keeper.open(url, bounds, state).catch(async error => {
      // What is lost with the worker is opened again with the next browser.
      if (this.#process.killed) await this.ended
      throw error
    })
    window.catch(() => {})
    return { ...(await Promise.race([target, window.then(() => target)])), window }
  }

  #claimFirst(first: Target, { x: left, y: top, width, height }: Partial<Bounds>): Target {
    this.#first = undefined
    const window = this.session.send('Browser.getWindowForTarget', { targetId: first.id }).then(({ windowId }) => {
      this.session.tell('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
      return this.keeper.known(windowId)
    })
    window.catch(() => {})
    return { ...first, window }
  }

  /** A page that nobody sees. */
  async newHidden(tries = HIDDEN_TRIES): Promise<Target> {
    // Nobody wants to see one after all.
    void this.#first?.then(({ id }) => this.closePage(id))
    this.#first = undefined
    try {
      const { targetId } = await this.session.send('Target.createTarget', { url: 'about:blank', hidden: true })
      const { sessionId } = await this.session.send('Target.attachToTarget', { targetId, flatten: true })
      return { id: targetId, session: this.#pipe.session(sessionId) }
    } catch (error) {
      if (tries <= 1) throw error
      await wait(HIDDEN_WAIT_MS)
      return this.newHidden(tries - 1)
    }
  }

  zoom(window: Promise<SeenWindow>, factor: number): void {
    window.then(seen => this.keeper.zoom(seen, factor)).catch(() => {})
    keepZoom(this.#folder, factor)
  }

  /** Answers what tells how long the busiest process of pages has had the processor since, in ms. */
  async watchWork(): Promise<() => Promise<number>> {
    const times = async () => {
      const { processInfo } = await this.session.send('SystemInfo.getProcessInfo').catch(() => ({ processInfo: [] }))
      return processInfo.filter(({ type }) => type === 'renderer')
    }
    const before = new Map((await times()).map(({ id, cpuTime }) => [id, cpuTime]))
    return async () => 1000 * Math.max(0, ...(await times()).map(({ id, cpuTime }) => cpuTime - (before.get(id) ?? 0)))
  }

  /** Opens a page's developer tools, which are a page of their own. */
  async openTools(of: string): Promise<{ id: string; gone: Promise<void> }> {
    const { targetId } = await this.session.send('Target.openDevTools', { targetId: of, panelId: 'console' })
    const gone = new Promise<void>(resolve => this.#closing.set(targetId, resolve))
    return { id: targetId, gone }
  }

  /** Answers once the page is gone. */
  async closePage(id: string): Promise<void> {
    const gone = new Promise<void>(resolve => this.#closing.set(id, resolve))
    // It knows no page that is gone already.
    const asked = this.session.send('Target.closeTarget', { targetId: id })
    await Promise.race([asked.then(() => gone).catch(() => {}), this.ended])
  }

  async close(): Promise<void> {
    this.session.tell('Browser.close')
    const late = setTimeout(() => this.#process.kill('SIGKILL'), 3000)
    await this.ended
    clearTimeout(late)
  }

  /** Nothing comes from a browser that is gone. */
  #whileItRuns<T>(coming: Promise<T>): Promise<T> {
    const gone = this.ended.then(() => {
      throw new Error('the browser is gone')
    })
    return Promise.race([coming, gone])
  }

  /** Sorts what the browser opens, and answers the keeper's worker once that is there. */
  #worker(): Promise<Session> {
    return new Promise(resolve => {
      this.session.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type, url } }) => {
        const session = this.#pipe.session(sessionId)
        const take = this.#awaited.get(url)
        this.#awaited.delete(url)
        if (take) return take({ id: targetId, session })
        if (type === 'page' && !url.startsWith('devtools:')) this.#refuse(session, targetId)
        else session.tell('Runtime.runIfWaitingForDebugger')
        if (type === 'service_worker' && url.startsWith('chrome-extension:')) this.#onceLoaded(session, resolve)
      })
    })
  }

  /** Whoever talks to the worker before its script was read may crash it, and then no window can be opened any more. */
  #onceLoaded(worker: Session, loaded: (worker: Session) => void): void {
    worker.on('Inspector.workerScriptLoaded', () => loaded(worker))
    // Not every browser tells that.
    setTimeout(loaded, SCRIPT_MS, worker).unref()
    worker.on('Inspector.targetCrashed', () => this.#process.kill('SIGKILL'))
  }

  /**
   * A page that we did not ask for was opened by another one. It may share the thread of its opener, which must not stand
   * still with it: its requests do, until it is closed.
   */
  #refuse(session: Session, id: string): void {
    session.tell('Fetch.enable', {})
    session.tell('Runtime.runIfWaitingForDebugger')
    this.session.tell('Target.closeTarget', { targetId: id })
  }
}

/** The browser's own tools for one page, in a window of theirs. */
export class DeveloperTools {
  readonly #browser: Browser
  readonly #target: string
  #opened: ReturnType<Browser['openTools']> | undefined

  constructor(browser: Browser, target: string) {
    this.#browser = browser
    this.#target = target
  }

  get areOpen(): boolean {
    return this.#opened !== undefined
  }

  open(): void {
    if (this.#opened) return
    const opening = this.#browser.openTools(this.#target)
    this.#opened = opening
    const closed = () => {
      if (this.#opened === opening) this.#opened = undefined
    }
    opening.then(({ gone }) => gone).then(closed, closed)
  }

  close(): void {
    void this.#opened?.then(({ id }) => this.#browser.closePage(id)).catch(() => {})
    this.#opened = undefined
  }
}

function wordsFor({ name, folder, unseen, developing, softwareRendering }: BrowserSettings): string[] {
  return [
    '--remote-debugging-pipe',
    '--enable-unsafe-extension-debugging',
    `--user-data-dir=${folder}`,
    `--class=${name}`,
    '--test-type',
    // It lives on while no window is open.
    '--keep-alive-for-test',
    ...(unseen ? UNSEEN : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(softwareRendering ? ['--disable-gpu'] : []),
    ...(developing ? DEVELOPING : ['--disk-cache-size=134217728']),
    ...QUIET,
  ]
}

const UNSEEN = [
  '--headless',
  '--screen-info={1920x1080}',
  // Whoever tests the application looks at its pages through this port, and uses them as a person would.
  '--remote-debugging-port=0',
  // Only so does the browser ask nothing of the outside by itself.
  '--host-resolver-rules=MAP * ~NOTFOUND , EXCLUDE localhost , EXCLUDE 127.0.0.1',
]
const DEVELOPING = ['--remote-debugging-port=9222', '--remote-allow-origins=*', '--disk-cache-size=1']
/** Our pages work on while nobody sees them, and the browser does nothing on its own account. */
const QUIET = [
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // So that each frame's way can be decided on, whichever site it is of.
  '--disable-site-isolation-trials',
  // Pages play media that this computer serves, and each stays in sight until the next one is drawn.
  '--disable-features=LocalNetworkAccessChecks,Translate,LimitCrossOriginNonActivatedPaintHolding',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-sync',
  '--disable-domain-reliability',
  '--disable-breakpad',
  '--password-store=basic',
  '--use-mock-keychain',
]
