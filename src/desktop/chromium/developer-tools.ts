import type { Browser } from './browser.ts'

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
