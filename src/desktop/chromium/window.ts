import { setTimeout as wait } from 'node:timers/promises'
import { pictureAddress } from '../../base/data-address.ts'
import type { Bounds, Change, Window, WindowAct, WindowOptions } from '../desktop.ts'
import type { Picture } from '../picture.ts'
import type { Browser } from './browser.ts'
import { ChromiumPage } from './page.ts'
import { Tab, type TabSettings } from './tab.ts'
import { changeOf, type SeenWindow, type Told, type WindowState } from './window-keeper.ts'

/** What a window needs of the desktop that it stands on. */
export type Ground = {
  browser(): Browser
  patienceMs: number
  /** No larger than the display has room for. */
  fitting<Size extends { width: number; height: number }>(bounds: Size): Promise<Size>
  tabSettings(
    options: WindowOptions,
  ): Omit<TabSettings, 'browser' | 'page' | 'rules' | 'keys' | 'size' | 'isAway' | 'icon'>
  /** There is no tray that it could come back from. */
  hidden(window: ChromiumWindow): void
  closed(window: ChromiumWindow): void
  notOpened(window: ChromiumWindow, error: Error): void
}

type WindowChange = Parameters<Browser['keeper']['change']>[1]

const ICON_SIDE = 64
const STATES: Partial<Record<WindowAct, WindowState>> = {
  restore: 'normal',
  minimise: 'minimized',
  maximise: 'maximized',
  unmaximise: 'normal',
  full: 'fullscreen',
  unfull: 'normal',
}

export class ChromiumWindow implements Window {
  readonly page: ChromiumPage
  /** The window that it is a box of. */
  readonly over: ChromiumWindow | undefined
  /** Once it closes: until nobody can see it any more. */
  gone: Promise<void> | undefined
  readonly #ground: Ground
  readonly #options: WindowOptions
  #bounds: Partial<Bounds> & { width: number; height: number }
  #there = true
  #shown = false
  #focused = false
  #state: WindowState = 'normal'
  /** Whether the browser has a real window for the page, which stands there before it is said to be shown. */
  #real = false
  #seen: SeenWindow | undefined
  #opening: Promise<Tab> | undefined
  /** What was asked of the window before the browser had told its number. */
  readonly #late: WindowChange[] = []

  constructor(ground: Ground, options: WindowOptions, over?: ChromiumWindow) {
    this.over = over
    this.#ground = ground
    this.#options = options
    this.#bounds = options.bounds
    this.page = new ChromiumPage(ground.patienceMs, () => this.openAgain())
    this.#shown = options.shown === true
    // What lies over everything is made ready out of sight, and must not lose it when it is shown.
    if (options.look === 'overlay' && !options.shown) this.#state = 'minimized'
    this.#open(Boolean(options.shown) || options.look === 'overlay')
  }

  get is(): Window['is'] {
    const state = this.#state
    return {
      there: this.#there,
      shown: this.#shown,
      minimised: state === 'minimized',
      maximised: state === 'maximized',
      focused: this.#shown && this.#focused,
      full: state === 'fullscreen',
    }
  }

  get icon(): Picture | undefined {
    return this.#options.icon
  }

  act(what: WindowAct): void {
    if (!this.#there) return
    if (what === 'show') this.#show()
    else if (what === 'hide') this.#hide()
    else if (what === 'focus' || what === 'raise') this.#change({ focused: true })
    else if (what === 'destroy') this.#close()
    else if (what === 'close') this.#options.mayClose?.() !== false && this.#close()
    // Who brings a window back goes on in it.
    else this.#change({ state: STATES[what]!, ...(this.is.minimised && what !== 'minimise' && { focused: true }) })
  }

  place(bounds: Bounds): void {
    this.#bounds = bounds
    this.#change(bounds)
  }

  /** No browser keeps a window before all others; bringing it forward is the most it does. */
  onTop(yes: boolean): void {
    if (yes) this.#change({ focused: true })
  }

  /** Where it is now; nothing for a window that nobody sees. */
  async bounds(): Promise<Bounds | undefined> {
    return this.#seen && this.#ground.browser().keeper.boundsOf(this.#seen)
  }

  handle(): undefined {
    return undefined
  }

  isIn({ id }: { id: number }): boolean {
    return this.#seen?.id === id
  }

  /** The browser tells of something that the person did to the window. */
  told({ state, bounds, focused }: Told): void {
    if (focused !== undefined && focused !== this.#focused) {
      this.#focused = focused
      this.#tell(focused ? 'focused' : 'blurred')
    }
    if (state === undefined) return
    // There it is when it comes back.
    if (bounds && state === 'normal') this.#bounds = bounds
    const change = changeOf(this.#state, state)
    this.#state = state
    if (change) this.#tell(change)
  }

  /** The browser closed the page's window: nobody could keep the person from it, but the page may go on unseen. */
  closedByPerson(): void {
    if (!this.#there || !this.#real) return
    this.#real = false
    if (this.#options.mayClose?.() === false) this.#hide()
    else this.#close()
  }

  /** The browser is another one now, or will be after a moment. What the page was about to load waits for that. */
  openAgain(afterMs = 0): void {
    this.#open(this.#real, afterMs)
  }

  /** No browser could be had for it. */
  failed(): void {
    if (this.#there) this.#options.rules?.gone?.('launch-failed', -1)
  }

  #show(): void {
    if (!this.#real) this.#open(true)
    else if (this.#options.look === 'overlay' && !this.#shown) this.#change({ state: 'fullscreen' })
    if (this.#shown) return
    this.#shown = true
    this.#tell('shown')
  }

  #hide(): void {
    const wasShown = this.#shown
    this.#shown = false
    if (this.#seen || this.#real) this.#open(false)
    if (wasShown) this.#ground.hidden(this)
  }

  #close(): void {
    this.#there = false
    this.#shown = false
    this.gone = this.page.leave()
    this.#ground.closed(this)
    this.#tell('closed')
  }

  #tell(change: Change): void {
    this.#options.changed?.(change)
  }

  #change(change: WindowChange): void {
    const seen = this.#seen
    if (seen) this.#ground.browser().keeper.change(seen, change)
    else if (this.#real) this.#late.push(change)
    else if ('state' in change && change.state) this.#state = change.state
  }

  #open(real: boolean, afterMs = 0): void {
    this.#real = real
    this.#seen = undefined
    const opening = this.#newTab(real, afterMs)
    this.#opening = opening
    this.page.moveTo(opening)
    // One that was lost with its browser is opened again already.
    opening.catch(error => this.#there && opening === this.#opening && this.#ground.notOpened(this, error))
  }

  async #meet(seen: SeenWindow, browser: Browser): Promise<void> {
    if (!this.#real) return
    this.#seen = seen
    for (const change of this.#late.splice(0)) this.#change(change)
    // What happened to the window before now, nobody could match with it.
    this.told({ focused: await browser.keeper.isFocused(seen) })
  }

  async #newTab(real: boolean, afterMs: number): Promise<Tab> {
    if (afterMs > 0) await wait(afterMs)
    if (!this.#there) throw new Error('the window is closed')
    const { rules = {}, keys = [] } = this.#options
    const browser = this.#ground.browser()
    const target = real
      ? await browser.newWindow(await this.#ground.fitting(this.#bounds), this.#state, this.#options.background)
      : await browser.newHidden()
    const tab = new Tab(target, {
      ...this.#ground.tabSettings(this.#options),
      browser,
      page: this.page,
      rules,
      keys,
      size: this.#bounds,
      isAway: () => this.is.minimised,
      icon: iconOf(this.#options),
    })
    await tab.prepare()
    target.window?.then(seen => this.#meet(seen, browser)).catch(() => {})
    return tab
  }
}

function iconOf({ icon }: WindowOptions): string | undefined {
  return icon && pictureAddress('png', icon.resize(ICON_SIDE).png())
}
