import type { Bounds, Window, WindowAct, WindowOptions } from '../desktop.ts'
import type { Browser } from './browser.ts'
import { ChromiumPage } from './page.ts'
import { Tab, type TabSettings } from './tab.ts'

export type WindowHost = {
  browser(): Browser
  tabSettings(options: WindowOptions): Omit<TabSettings, 'page' | 'rules' | 'keys'>
  gone(window: ChromiumWindow): void
  focus(window: ChromiumWindow): void
  isFocused(window: ChromiumWindow): boolean
}

export class ChromiumWindow implements Window {
  readonly page: ChromiumPage
  readonly #host: WindowHost
  readonly #options: WindowOptions
  readonly #state = { there: true, shown: false, minimised: false, maximised: false, full: false }

  constructor(host: WindowHost, options: WindowOptions) {
    this.#host = host
    this.#options = options
    this.page = new ChromiumPage(this.#open(), options.rules ?? {}, options.bounds)
    if (options.shown) this.#state.shown = true
  }

  get is(): Window['is'] {
    return { ...this.#state, focused: this.#host.isFocused(this) }
  }

  act(what: WindowAct): void {
    const { changed, mayClose } = this.#options
    if (!this.#state.there) return
    if (what === 'show' && !this.#state.shown) {
      this.#state.shown = true
      changed?.('shown')
    }
    if (what === 'hide') this.#state.shown = false
    if (what === 'show' || what === 'focus') this.#host.focus(this)
    if (what === 'minimise') this.#state.minimised = true
    if (what === 'restore') this.#state.minimised = false
    if (what === 'maximise' || what === 'unmaximise') {
      this.#state.maximised = what === 'maximise'
      changed?.(what === 'maximise' ? 'maximised' : 'restored')
    }
    if (what === 'full' || what === 'unfull') {
      this.#state.full = what === 'full'
      changed?.(what)
    }
    if (what === 'destroy' || (what === 'close' && mayClose?.() !== false)) this.#destroy()
  }

  place(_bounds: Bounds): void {}
  onTop(_yes: boolean): void {}
  handle(): undefined {
    return undefined
  }

  #destroy(): void {
    this.#state.there = false
    this.#state.shown = false
    this.#host.gone(this)
    this.page.tab
      .then(tab => this.#host.browser().session.tell('Target.closeTarget', { targetId: tab.id }))
      .catch(() => {})
    this.#options.changed?.('closed')
  }

  async #open(): Promise<Tab> {
    const { bounds, rules = {}, keys = [] } = this.#options
    const target = await this.#host.browser().newPage(bounds)
    const tab = new Tab(target, { ...this.#host.tabSettings(this.#options), page: this.page, rules, keys })
    await tab.prepare()
    return tab
  }
}
