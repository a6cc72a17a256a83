/** What a bridge script finds in its page, whichever host runs it. */
export type PageSide = {
  readonly address: string
  /** "win32", "darwin" or "linux". */
  readonly platform: string
  /** Answers the handler's value, or rejects with the message of what it threw. Missing arguments stay absent. */
  request(channel: string, ...values: unknown[]): Promise<unknown>
  send(channel: string, ...values: unknown[]): void
  /** Waits for the answer and blocks the page meanwhile. */
  ask(channel: string, ...values: unknown[]): unknown
  listen(channel: string, listener: (...values: never[]) => void): () => void
  /** The path of a file that was dropped or picked in the page. */
  pathOf(file: File): string
  /** Puts an object of functions and values into the page's own world. Lists keep their named fields on the way. */
  publish(name: string, api: Record<string, unknown>): void
}

/**
 * Has a page tell each title that its script sets, as an event of its document. Browsers tell of titles late, leave out quick
 * changes, and take the address for a title where there is none. Runs in the page's own world, from its text alone.
 */
export function tellTitles(): void {
  const title = Object.getOwnPropertyDescriptor(Document.prototype, 'title')!
  Object.defineProperty(Document.prototype, 'title', {
    ...title,
    set(text) {
      title.set!.call(this, text)
      if (this === document) document.dispatchEvent(new CustomEvent('desktop:titled', { detail: `${text}` }))
    },
  })
}
