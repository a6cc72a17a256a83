// The page of one window for as long as the window lives. What the browser has of it changes when the window is hidden or
// shown, and when the browser itself had to be started again.
import { LoadError, type Page } from '../desktop.ts'
import { Picture } from '../picture.ts'
import { loadError } from './failures.ts'
import type { Session } from './protocol.ts'
import type { Tab } from './tab.ts'

/** So soon the browser tells that a process has ended. */
const CRASH_MS = 1000

let pages = 0

export class ChromiumPage implements Page {
  readonly id = ++pages
  readonly #patienceMs: number
  readonly #openAgain: () => void
  #tab: Tab | undefined
  #coming: Promise<Tab> | undefined
  /** What the page shows is there again. */
  #restored: Promise<unknown> = Promise.resolve()
  /** Where the page is, or is on its way to. */
  #wanted: string | undefined
  #loads = 0
  #unfinished = 0
  #moves = 0
  #crashes = 0
  /** It has still to come up in its new place. */
  #moving = false
  #zoom: number | undefined

  constructor(patienceMs: number, openAgain: () => void) {
    this.#patienceMs = patienceMs
    this.#openAgain = openAgain
  }

  /** The page goes on in what is being opened, from the address it is at. */
  moveTo(opening: Promise<Tab>): void {
    const move = ++this.#moves
    const before = this.#tab
    if (before?.isUp && this.#unfinished === 0) this.#wanted = before.address
    this.#tab = undefined
    void before?.leave()
    const coming = opening.then(tab => {
      if (move !== this.#moves) {
        void tab.leave()
        return this.#coming!
      }
      this.#tab = tab
      if (this.#zoom) tab.zoom(this.#zoom)
      this.#watch(tab)
      return tab
    })
    coming.catch(() => {})
    this.#coming = coming
    this.#moving = true
    this.#restored = coming
      .then(tab => {
        const isOurs = move === this.#moves && this.#unfinished === 0
        return isOurs && this.#wanted !== undefined ? tab.load(this.#wanted) : undefined
      })
      .catch(() => {})
      .then(() => {
        if (move === this.#moves) this.#moving = false
      })
  }

  /** The window closes for good. */
  async leave(): Promise<void> {
    this.#moves++
    const tab = this.#tab
    this.#tab = undefined
    // One that is still being opened leaves by itself.
    await tab?.leave()
  }

  isIn(target: string): boolean {
    return this.#tab?.id === target
  }

  async load(address: string): Promise<void> {
    this.#wanted = address
    const load = ++this.#loads
    this.#unfinished++
    try {
      for (;;) {
        const move = this.#moves
        try {
          return await (await this.#there()).load(address)
        } catch (error) {
          // Moved meanwhile, the page begins the same load in its new place.
          if (move === this.#moves || load !== this.#loads)
            throw error instanceof LoadError ? error : loadError('ERR_FAILED')
        }
      }
    } finally {
      this.#unfinished--
    }
  }
  reload(fresh = false): void {
    // Until it is up, it is on its way already.
    if (this.#tab?.isUp) this.#tab.reload(fresh)
  }
  stop(): void {
    this.#tab?.stop()
  }
  crash(): void {
    const [tab, crashes] = [this.#tab, this.#crashes]
    tab?.session.tell('Page.crash')
    // The browser passes over one that hangs on its way to another address.
    setTimeout(() => {
      if (!tab || tab !== this.#tab || crashes !== this.#crashes) return
      this.crashed('crashed', -1)
      this.#openAgain()
    }, CRASH_MS).unref()
  }
  /** The browser looks after that itself. */
  repaint(): void {}

  get address(): string {
    return this.#tab?.address ?? this.#wanted ?? 'about:blank'
  }
  get loading(): boolean {
    return this.#moving || this.#unfinished > 0 || this.#tab?.loading === true
  }
  get zoom(): number {
    return this.#zoom ?? 1
  }
  set zoom(factor: number) {
    this.#zoom = factor
    this.#tab?.zoom(factor)
  }

  get toolsOpen(): boolean {
    return this.#tab?.tools.areOpen ?? false
  }
  set toolsOpen(open: boolean) {
    if (open) this.#tab?.tools.open()
    else this.#tab?.tools.close()
  }

  push(channel: string, ...values: unknown[]): void {
    this.#tab?.push(channel, values)
  }

  async run(name: string, ...values: unknown[]): Promise<unknown> {
    const given = values.map(value => JSON.stringify(value) ?? 'undefined')
    return (await this.session()).run(`globalThis[${JSON.stringify(name)}](${given})`)
  }

  async picture(): Promise<Picture> {
    const session = await this.session()
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
    const picture = Picture.read(Buffer.from(data, 'base64'))
    if (!picture) throw new Error('the browser gave no picture of its page')
    return picture
  }

  /** The talk with the page, once it shows what it showed before it was moved. */
  async session(): Promise<Session> {
    await this.#restored
    return (await this.#there()).session
  }

  crashed(reason: string, code: number): void {
    this.#crashes++
    this.#tab?.crashed(reason, code)
  }

  #there(): Promise<Tab> {
    return this.#coming ?? Promise.reject(new Error('the window was never opened'))
  }

  /** Nothing tells of a page that hangs, but a question that it leaves open. */
  async #watch(tab: Tab): Promise<void> {
    while (tab === this.#tab) {
      await tab.answers(this.#patienceMs)
      await new Promise(later => setTimeout(later, this.#patienceMs).unref())
    }
  }
}
