// The page of one window, for as long as the window lives: what the browser has of it may change meanwhile.
import type { Page, PageRules } from '../desktop.ts'
import { Picture } from '../picture.ts'
import type { Tab } from './tab.ts'

let pages = 0

export class ChromiumPage implements Page {
  readonly id = ++pages
  toolsOpen = false
  readonly #rules: PageRules
  #tab: Tab | undefined
  #ready: Promise<Tab>
  #zoom = 1
  #size: { width: number; height: number }

  constructor(tab: Promise<Tab>, rules: PageRules, size: { width: number; height: number }) {
    this.#rules = rules
    this.#size = size
    this.#ready = this.#take(tab)
  }

  get tab(): Promise<Tab> {
    return this.#ready
  }

  async load(address: string): Promise<void> {
    const tab = await this.#ready
    await tab.load(address)
  }
  reload(fresh = false): void {
    this.#tab?.reload(fresh)
  }
  stop(): void {
    this.#tab?.stop()
  }
  crash(): void {
    this.#tab?.session.tell('Page.crash')
  }
  repaint(): void {
    this.#tab?.session.tell('Runtime.evaluate', { expression: 'document.body?.getBoundingClientRect()' })
  }

  get address(): string {
    return this.#tab?.address ?? 'about:blank'
  }
  get loading(): boolean {
    return this.#tab?.loading ?? false
  }

  get zoom(): number {
    return this.#zoom
  }
  /** As in a browser: the page gets fewer and larger pixels. */
  set zoom(factor: number) {
    this.#zoom = factor
    const { width, height } = this.#size
    this.#tab?.session.tell('Emulation.setDeviceMetricsOverride', {
      width: Math.round(width / factor),
      height: Math.round(height / factor),
      deviceScaleFactor: factor,
      mobile: false,
    })
  }

  push(channel: string, ...values: unknown[]): void {
    this.#tab?.push(channel, values)
  }

  async run(name: string, ...values: unknown[]): Promise<unknown> {
    const { session } = await this.#ready
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: `globalThis[${JSON.stringify(name)}](...${JSON.stringify(values)})`,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async picture(): Promise<Picture> {
    const { session } = await this.#ready
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
    const picture = Picture.read(Buffer.from(data, 'base64'))
    if (!picture) throw new Error('the browser gave no picture of its page')
    return picture
  }

  crashed(reason: string, code: number): void {
    this.#tab?.crashed()
    this.#rules.gone?.(reason, code)
  }

  async #take(coming: Promise<Tab>): Promise<Tab> {
    const tab = await coming
    this.#tab = tab
    return tab
  }
}
