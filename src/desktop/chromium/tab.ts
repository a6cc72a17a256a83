// A page as the browser has it now: its loads, and what it may load. The page's owner knows a `Page`, which outlives this.
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Calls } from '../calls.ts'
import type { KeyRule, Page, PageRules } from '../desktop.ts'
import { isSameAddress } from '../desktop.ts'
import { forBrowser, fromBrowser, withoutHash } from './addresses.ts'
import { type Browser, DeveloperTools, isStart, type Target } from './browser.ts'
import { failureOf, loadError } from './failures.ts'
import { BRIDGE_WORLD, Frames, Messages } from './messages.ts'
import { ASK, holdRequests } from './paused-requests.ts'
import type { Session } from './protocol.ts'

export type TabSettings = {
  browser: Browser
  page: Page
  rules: PageRules
  keys: KeyRule[]
  size: { width: number; height: number }
  /** Its window is minimised. */
  isAway(): boolean
  title: string | undefined
  /** A data address. */
  icon: string | undefined
  calls: Calls
  /** The texts of the scripts that run in the page, the bridge's last. */
  scripts: { pageWorld: string; watch: string; bridge: string | undefined }
  bridgeInFrames: boolean
  unseen: boolean
  serveApp(address: string): Response | Promise<Response> | undefined
  /** Settles what pages of this address may do, before the first of them is there. */
  permit(address: string): Promise<void>
  log(line: string): void
}
/** So much of the time a page that hangs is at work, where nobody else wants the processor. */
const AT_WORK = 0.8
/** One that hangs may also do nothing. The browser holds one that was minimised while it was drawn until it is seen again. */
const IDLE_WAITS = 6
type Finish = { document: string; resolve(): void; reject(error: Error): void }

/** While our scripts run, a new page has nothing in it yet, and people would read its address in the title bar. */
const titledFor = (title: string) => `if (window === top && !document.documentElement) {
  const page = Object.assign(document.createElement('html'), { id: 'desktop-start' })
  page.append(Object.assign(document.createElement('title'), { textContent: ${JSON.stringify(title)} }))
  document.append(page)
}`
const UNTITLED = `document.getElementById('desktop-start')?.remove()`

export class Tab {
  readonly id: string
  readonly session: Session
  readonly tools: DeveloperTools
  address = 'about:blank'
  loading = false
  #status: number | undefined
  readonly #settings: TabSettings
  readonly #window: Target['window']
  #rules: PageRules
  /** What the page was asked to load, as it was written. */
  #given = ''
  readonly #frames: Frames
  readonly #messages: Messages
  /** It shows a question of its own. */
  #asks = false
  #stuck = false
  #loads = 0
  /** The address of a load that we started: nobody is asked about it. */
  #own: string | undefined
  /** Its request, which may be sent on to anywhere. */
  #ownRequest: string | undefined
  /** The browser's own pages, at the start and after a failure, are none that the owner hears of. */
  #browsersOwn = true
  /** The document in the page, and the last one that finished loading. */
  #document = ''
  #finished = ''
  #finish: Finish | undefined
  /** Requests for documents, with the frame that each is for. */
  readonly #requests = new Map<string, string>()

  constructor({ id, session, window }: Target, settings: TabSettings) {
    this.id = id
    this.#window = window
    this.session = session
    this.#settings = settings
    this.tools = new DeveloperTools(settings.browser, id)
    const { rules, keys, calls, page } = settings
    this.#rules = rules
    this.#frames = new Frames(session, id)
    this.#messages = new Messages(session, this.#frames, calls, page, {
      key: rule => keys[rule]?.act(),
      touched: () => this.#rules.touched?.(),
      titled: title => this.#rules.titled?.(title),
    })
    this.#followLoads()
    this.#hearThePage()
  }

  /** Everything is in place before the page's first script runs. */
  async prepare(): Promise<void> {
    const { session } = this
    const { scripts, keys, title = '', icon, bridgeInFrames, log } = this.#settings
    const { pageWorld, watch, bridge } = scripts
    const inMainFrame = bridgeInFrames ? '' : 'if (window === top) '
    const known = keys.map(({ key, ctrl, shift }) => ({ key, ctrl, shift }))
    const add = (source: string, worldName?: string) =>
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, ...(worldName ? { worldName } : {}) })
    await Promise.all([
      session.send('Page.enable'),
      session.send('Network.enable', { maxTotalBufferSize: 0 }),
      session.send('Runtime.enable'),
      // It would keep the source of every answer that the page was ever given.
      session.send('Debugger.enable', { maxScriptsCacheSize: 0 }),
      holdRequests(session, {
        mayGo: event => this.#mayGo(event),
        answer: event => this.#answer(event),
        failed: (url, error) => log(`${fromBrowser(url)}: ${error}`),
      }),
      session.send('Runtime.addBinding', { name: 'desktopToMain', executionContextName: BRIDGE_WORLD }),
      add(titledFor(title)),
      // In this order: the page's own world must listen when the bridge opens the door.
      add(pageWorld),
      add(
        `{const desktopKeys = ${JSON.stringify(known)}, desktopIcon = ${JSON.stringify(icon)};${watch}}`,
        BRIDGE_WORLD,
      ),
      ...(bridge === undefined ? [] : [add(`${inMainFrame}{${this.#forBridge()}${bridge}}`, BRIDGE_WORLD)]),
      add(UNTITLED),
    ])
    // Without a window the page has no size yet.
    if (!this.#window) this.zoom(1)
    await session.send('Runtime.runIfWaitingForDebugger')
  }

  /** What the bridge's script finds before it. */
  #forBridge(): string {
    const { platform } = process
    return `const desktopPlatform = ${JSON.stringify(platform)}, desktopKey = ${JSON.stringify(this.#messages.key)};`
  }

  async load(address: string): Promise<void> {
    const url = forBrowser(address)
    this.#given = address
    this.#abort()
    await this.#settings.permit(url)
    this.#own = withoutHash(url)
    if (!/^https?:/.test(url)) this.#started(url)
    const load = ++this.#loads
    const { errorText = '', loaderId } = await this.session
      .send('Page.navigate', { url })
      .catch(() => ({ errorText: 'ERR_ABORTED', loaderId: undefined }))
    if (errorText) {
      if (load === this.#loads) this.loading = false
      throw loadError(errorText)
    }
    // The next one may have begun before the browser answered.
    if (load !== this.#loads) throw loadError('ERR_ABORTED')
    if (loaderId === undefined) return
    if (loaderId !== this.#finished)
      await new Promise<void>((resolve, reject) => {
        this.#finish = { document: loaderId, resolve, reject }
      })
    this.session.tell('Page.resetNavigationHistory')
  }

  reload(fresh: boolean): void {
    this.#own = withoutHash(forBrowser(this.address))
    this.session.tell('Page.reload', { ignoreCache: fresh })
  }

  stop(): void {
    this.session.tell('Page.stopLoading')
  }

  /** Whether a page of ours is there, and not one that the browser put in its place. */
  get isUp(): boolean {
    return !this.#browsersOwn
  }

  /** As in a browser: the page gets fewer and larger pixels. */
  zoom(factor: number): void {
    if (this.#window) {
      this.#settings.browser.zoom(this.#window, factor)
      return
    }
    const { width, height } = this.#settings.size
    const smaller = { width: Math.round(width / factor), height: Math.round(height / factor) }
    this.session.tell('Emulation.setDeviceMetricsOverride', { ...smaller, deviceScaleFactor: factor, mobile: false })
  }

  /** The page goes on elsewhere: nobody hears of this one any more. */
  async leave(): Promise<void> {
    this.#rules = {}
    this.#abort()
    await this.#settings.browser.closePage(this.id)
    // One that began too late to know.
    this.#abort()
  }

  /** Asks the page for a sign of life. On a busy computer a page that only has much to do may be silent for long. */
  async answers(patienceMs: number): Promise<void> {
    let lives: boolean | undefined
    const answer = this.session.send('Runtime.evaluate', { expression: '0' }).then(
      () => (lives = true),
      () => (lives = false),
    )
    const patience = () => Promise.race([answer, wait(patienceMs, undefined, { ref: false })])
    await patience()
    const worked = lives === undefined ? await this.#settings.browser.watchWork() : undefined
    for (let waits = 1; lives === undefined; waits++) {
      await patience()
      const isIdle = waits >= IDLE_WAITS && !this.#settings.isAway()
      const couldAnswer = isIdle || (await worked!()) > patienceMs * AT_WORK
      // A page that waits for its person is not stuck.
      if (lives === undefined && couldAnswer && !this.#asks) this.#tellStuck(true)
    }
    // No answer comes from a page that was told to go elsewhere meanwhile, whether it hangs or not.
    if (lives) this.#tellStuck(false)
  }

  push(channel: string, values: unknown[]): void {
    this.#messages.push(channel, values)
  }

  /** Its process is gone, and all that it was about to do. */
  crashed(reason: string, code: number): void {
    this.loading = false
    this.#stuck = false
    this.#abort()
    this.#rules.gone?.(reason, code)
  }

  #tellStuck(stuck: boolean): void {
    if (stuck === this.#stuck) return
    this.#stuck = stuck
    this.#rules.stuck?.(stuck)
  }

  #abort(): void {
    this.#finish?.reject(loadError('ERR_ABORTED'))
    this.#finish = undefined
  }

  #started(url: string): void {
    this.loading = true
    this.#status = undefined
    this.#rules.started?.(fromBrowser(url))
  }

  #followLoads(): void {
    const { session } = this
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!this.#frames.isMain(frame.id)) return
      // A hidden page starts empty; one that a script has emptied later is the owner's matter.
      const isNew = this.#browsersOwn && frame.url === 'about:blank'
      this.#browsersOwn = frame.unreachableUrl !== undefined || isStart(frame.url) || isNew
      this.#document = frame.loaderId
      const url = frame.unreachableUrl ?? frame.url
      // The browser writes some letters of an address its own way.
      this.address = isSameAddress(url, forBrowser(this.#given)) ? this.#given : fromBrowser(url)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (this.#frames.isMain(frameId)) this.address = fromBrowser(url)
    })
    session.on('Page.domContentEventFired', () => this.#browsersOwn || this.#rules.ready?.())
    session.on('Page.loadEventFired', () => {
      this.loading = false
      if (this.#browsersOwn) return
      this.#finished = this.#document
      this.#rules.loaded?.(this.address, this.#status)
      if (this.#finish?.document !== this.#document) return
      this.#finish.resolve()
      this.#finish = undefined
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (!this.#frames.isMain(frameId)) return
      this.loading = false
      if (this.#finish?.document === this.#document) this.#abort()
    })
    session.on('Network.requestWillBeSent', ({ type, requestId, frameId }) => {
      if (type === 'Document' && frameId) this.#requests.set(requestId, frameId)
    })
    session.on('Network.responseReceived', ({ type, frameId, response }) => {
      if (type === 'Document' && this.#frames.isMain(frameId)) this.#status = response.status
    })
    session.on('Network.loadingFinished', ({ requestId }) => this.#requests.delete(requestId))
    session.on('Network.loadingFailed', ({ type, errorText, requestId }) => {
      const main = this.#frames.isMain(this.#requests.get(requestId))
      this.#requests.delete(requestId)
      if (type !== 'Document') return
      if (main) this.loading = false
      this.#rules.failed?.({ ...failureOf(errorText), main })
    })
  }

  #hearThePage(): void {
    const { session } = this
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      this.#asks = true
      // No page keeps us from leaving it, and where nobody sees its question nobody can answer it.
      const leaves = type === 'beforeunload'
      if (leaves || this.#settings.unseen) session.tell('Page.handleJavaScriptDialog', { accept: leaves })
    })
    session.on('Page.javascriptDialogClosed', () => {
      this.#asks = false
    })
    session.on('Page.windowOpen', ({ url }) => this.#rules.newWindow?.(fromBrowser(url)))
    session.on('Page.frameStartedNavigating', ({ frameId, url }) => {
      // No request is made for such an address, and the browser opens none of them in the page.
      if (!/^(https?|data|blob|about|javascript|chrome-error):/.test(url))
        this.#rules.mayGo?.(url, this.#frames.isMain(frameId))
    })
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      const at = stackTrace?.callFrames[0]
      const text = args.map(arg => String(arg.value ?? arg.description ?? arg.type)).join(' ')
      this.#rules.said?.(type, text, fromBrowser(at?.url ?? ''), (at?.lineNumber ?? -1) + 1)
    })
  }

  #mayGo({ request: { url }, frameId, networkId, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent): boolean {
    const main = this.#frames.isMain(frameId)
    if (main && this.#own !== undefined && isSameAddress(url, this.#own)) {
      this.#own = undefined
      this.#ownRequest = networkId
    } else if (redirectedRequestId && networkId === this.#ownRequest) return true
    else if (this.#rules.mayGo?.(fromBrowser(url), main) === false) return false
    if (!main) return true
    // The page, or a reload, takes the place of a load that is still waited for.
    if (this.#finish && this.#finish.document !== networkId) this.#abort()
    this.#started(url)
    return true
  }

  #answer({ request, frameId }: Protocol.Fetch.RequestPausedEvent): Response | Promise<Response> | undefined {
    // The request can overtake the news of the frame's new address. Its origin was put there by the browser.
    if (request.url.endsWith(ASK))
      return new Response(this.#messages.answerNow(request.postData ?? '', frameId, request.headers.Origin))
    const address = fromBrowser(request.url)
    return address === request.url ? undefined : this.#settings.serveApp(address)
  }
}
