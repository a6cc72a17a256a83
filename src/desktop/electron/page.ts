/*
 * Wraps one Electron `WebContents` as a `Page`: the constructor turns its events into calls of the
 * optional `rules`, and the methods give orders back to it. Navigation events keep the address and
 * the status, which `loaded` then passes on together. What goes through `#there` does nothing or
 * answers a default once the contents are destroyed, while `run` and `picture` ask them directly
 * and reject. The counts of loads and stops tell a late redirect or error whether the owner had
 * caused it.
 */
import type { WebContents } from 'electron'
import { shortcutKey } from '../../base/shortcut-key.ts'
import { isSameAddress, type KeyRule, LoadError, type Page, type PageRules } from '../desktop.ts'
import type { Picture } from '../picture.ts'
import { consoleToPage } from './console-to-page.ts'
import { toPicture } from './pictures.ts'

export class ElectronPage implements Page {
  readonly id: number
  readonly #contents: WebContents
  /** What the page was asked to load, as it was written. */
  #given = ''
  /** Where it is, while Electron names already where it goes. */
  #at = 'about:blank'
  #status: number | undefined
  /**
   * Counted and not a flag, so that `load` can compare the number before and after its wait.
   */
  #stops = 0
  /** The browser's own page for a failure is none that the owner hears of. */
  #failed = false
  /** Loads that we started, which may be sent on to anywhere. */
  #loads = 0

  constructor(contents: WebContents, rules: PageRules, keys: KeyRule[]) {
    this.id = contents.id
    this.#contents = contents
    this.#followLoads(rules)
    contents.setWindowOpenHandler(({ url }) => {
      rules.newWindow?.(url)
      return { action: 'deny' }
    })
    // Only a plain `false` holds a navigation back; a missing rule or no answer lets it go on.
    contents.on('will-frame-navigate', event => {
      if (rules.mayGo?.(event.url, event.isMainFrame) === false) event.preventDefault()
    })
    contents.on('will-redirect', event => {
      // Redirects of the main frame pass unasked while a `load` is under way; frames inside are
      // asked about even then. With two loads overlapping the count is 2, and the end of one
      // leaves 1, so the other still counts as own.
      const isOwn = event.isMainFrame && this.#loads > 0
      if (!isOwn && rules.mayGo?.(event.url, event.isMainFrame) === false) event.preventDefault()
    })
    contents.on('before-input-event', (event, input) => {
      const { type, control, shift } = input
      if (type !== 'keyDown') return
      const pressed = shortcutKey(input).toLowerCase()
      // A rule names the modifiers it needs but rules out no others: one without `ctrl` fits with
      // Ctrl held, too. The first fit wins, so the stricter rule has to stand earlier in `keys`,
      // and its `key` must be in lower case.
      const fits = (rule: KeyRule) => rule.key === pressed && (!rule.ctrl || control) && (!rule.shift || shift)
      const rule = keys.find(fits)
      if (!rule) return
      event.preventDefault()
      rules.touched?.()
      rule.act()
    })
    contents.on('input-event', (_event, { type }) => {
      if (type === 'mouseDown' || type === 'keyDown' || type === 'rawKeyDown') rules.touched?.()
    })
    // Nobody would see why the window stays.
    contents.on('will-prevent-unload', event => event.preventDefault())
    contents.on('render-process-gone', (_event, { reason, exitCode }) => rules.gone?.(reason, exitCode))
    contents.on('unresponsive', () => rules.stuck?.(true))
    contents.on('responsive', () => rules.stuck?.(false))
    contents.on('console-message', ({ level, message, sourceId, lineNumber }) =>
      rules.said?.(level, message, sourceId, lineNumber),
    )
    contents.ipc.on('desktop:titled', (_event, title: string) => rules.titled?.(title))
  }

  async load(address: string): Promise<void> {
    this.#given = address
    this.#loads++
    // If `stop` raises the count from 0 to 1 during the wait, the error below becomes -3,
    // ERR_ABORTED, whatever Electron gave.
    const stops = this.#stops
    try {
      await this.#contents.loadURL(address)
      this.#there?.navigationHistory.clear()
    } catch (error) {
      const { errno = -2, code = 'ERR_FAILED' } = error as { errno?: number; code?: string }
      // Of one that was stopped Electron knows no reason.
      throw stops === this.#stops ? new LoadError(errno, code) : new LoadError(-3, 'ERR_ABORTED')
    } finally {
      // Also after a failure, or later redirects would pass as our own.
      this.#loads--
    }
  }
  reload(fresh = false): void {
    if (fresh) this.#there?.reloadIgnoringCache()
    else this.#there?.reload()
  }
  stop(): void {
    this.#stops++
    this.#there?.stop()
  }
  crash(): void {
    this.#there?.forcefullyCrashRenderer()
  }
  repaint(): void {
    this.#there?.invalidate()
  }

  get address(): string {
    return isSameAddress(this.#at, this.#given) ? this.#given : this.#at
  }
  get loading(): boolean {
    return this.#there?.isLoadingMainFrame() ?? false
  }
  get zoom(): number {
    // It counts by powers, and so a little beside what was set.
    return Math.round((this.#there?.zoomFactor ?? 1) * 100) / 100
  }
  set zoom(factor: number) {
    if (this.#there) this.#there.zoomFactor = factor
  }
  get toolsOpen(): boolean {
    return this.#there?.isDevToolsOpened() ?? false
  }
  set toolsOpen(open: boolean) {
    if (open) {
      this.#there?.openDevTools({ mode: 'detach' })
      void consoleToPage(script => this.#inTools(script))
    } else this.#there?.closeDevTools()
  }

  push(channel: string, ...values: unknown[]): void {
    this.#there?.send(channel, ...values)
  }
  async run(name: string, ...values: unknown[]): Promise<unknown> {
    // `undefined` and functions have no JSON, so the word keeps their place: `run('f', 1,
    // undefined, 'a')` becomes `globalThis["f"](1,undefined,"a")`, as a list in a template joins
    // by commas.
    const given = values.map(value => JSON.stringify(value) ?? 'undefined')
    return this.#contents.executeJavaScript(`globalThis[${JSON.stringify(name)}](${given})`, true)
  }
  async picture(): Promise<Picture> {
    const picture = toPicture(await this.#contents.capturePage())
    if (!picture) throw new Error('there is no picture of a page that nobody sees')
    return picture
  }

  /** Nothing once the window is closed: each question to it would throw. */
  get #there(): WebContents | undefined {
    return this.#contents.isDestroyed() ? undefined : this.#contents
  }

  async #inTools(script: string): Promise<unknown> {
    const { devToolsWebContents: tools } = this.#contents
    if (!tools) throw new Error('the developer tools are not open')
    return tools.executeJavaScript(script, true)
  }

  #followLoads(rules: PageRules): void {
    const contents = this.#contents
    contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument }) => {
      // A jump within the document or a frame's load must not lift `#failed` while the failure
      // page stands.
      if (!isMainFrame || isSameDocument) return
      this.#failed = false
      rules.started?.(url)
    })
    contents.on('did-navigate', (_event, url, status) => {
      this.#at = url
      this.#status = status
    })
    contents.on('did-navigate-in-page', (_event, url, main) => {
      if (main) this.#at = url
    })
    // `||` calls the rule only while `#failed` is false; `did-fail-load` sets it before the
    // failure page is ready.
    contents.on('dom-ready', () => this.#failed || rules.ready?.())
    contents.on('did-finish-load', () => this.#failed || rules.loaded?.(this.address, this.#status))
    contents.on('did-fail-load', (_event, number, text, _address, main) => {
      // One that was replaced or stopped leaves the page that was there.
      if (main && number !== -3) this.#failed = true
      rules.failed?.({ number, text, main })
    })
  }
}
