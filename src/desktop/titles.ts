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
