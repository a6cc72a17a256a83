import { setTimeout as wait } from 'node:timers/promises'

/** What the developer tools call the world of the bridge; their console begins there. */
const ISOLATED = 'Electron Isolated Context'
const FIRST_MS = 200
const BETWEEN_MS = 150
const TRIES = 30

type Tried = { candidates: number; shown: string; switched: boolean; items: number }

/**
 * Has the console of the page's open developer tools speak to the page itself, where whoever develops it wants to be.
 * `inTools` runs a script in the tools' own page.
 */
export async function consoleToPage(
  inTools: (script: string) => Promise<unknown>,
  isolated = ISOLATED,
): Promise<boolean> {
  await wait(FIRST_MS)
  for (let tries = 1; tries <= TRIES; tries++) {
    try {
      const tried = (await inTools(`(${toPage})(${JSON.stringify(isolated)})`)) as Tried
      const { candidates, shown, switched, items } = tried
      tell(
        `try ${tries}: ${candidates} selectors, "${shown}", ${switched ? 'switched' : 'not switched'}, ${items} items`,
      )
      if (switched) return true
    } catch (error) {
      process.stderr.write(`[DevTools] try ${tries}: ${(error as Error).message}\n`)
    }
    await wait(BETWEEN_MS)
  }
  tell('not switched: choose "top" in the toolbar of the console')
  return false
}

function tell(line: string): void {
  process.stdout.write(`[DevTools] ${line}\n`)
}

/** Runs in the tools' page, and so knows nothing of this file. */
async function toPage(isolated: string): Promise<Tried> {
  const all = (root: ParentNode, depth = 0): HTMLElement[] =>
    [...root.querySelectorAll<HTMLElement>('*')].flatMap(element =>
      element.shadowRoot && depth < 20 ? [element, ...all(element.shadowRoot, depth + 1)] : [element],
    )
  // biome-ignore lint/performance/useDomNodeTextContent: only what somebody sees counts
  const shownIn = (element: HTMLElement) => element.innerText || ''
  const textOf = (element: HTMLElement) =>
    (element instanceof HTMLSelectElement ? (element.selectedOptions[0]?.text ?? '') : shownIn(element)).trim()
  const isPage = (text: string) => /^top\b/.test(text) || text.includes('localhost:3000')
  const send = (element: HTMLElement, ...types: string[]) => {
    for (const type of types) {
      element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, composed: true, button: 0 }))
    }
  }

  const candidates = all(document).filter(
    element =>
      element.matches(
        'select, [role=combobox], [aria-haspopup], [class*=toolbar-button], [class*=toolbar-has-dropdown]',
      ) ||
      (element.matches('button') && /context/i.test(`${element.title} ${element.ariaLabel}`)),
  )
  const selector = candidates.find(element => textOf(element).includes(isolated))
  const tried = { candidates: candidates.length, shown: selector ? textOf(selector) : '', switched: false, items: 0 }
  if (!selector) return tried
  if (selector instanceof HTMLSelectElement) {
    const option = [...selector.options].find(({ text }) => isPage(text.trim()))
    if (!option) return { ...tried, items: selector.options.length }
    selector.value = option.value
    for (const type of ['input', 'change']) selector.dispatchEvent(new Event(type, { bubbles: true }))
    return { ...tried, switched: true, items: selector.options.length }
  }
  send(selector, 'mousedown', 'mouseup', 'click')
  await new Promise(drawn => setTimeout(drawn, 220))
  const found = all(document).filter(element => element.matches('[role^=menuitem], [role=option], [class*=item]'))
  // The list that holds them looks like one of them.
  const items = found.filter(element => !found.some(other => other !== element && element.contains(other)))
  const item = items.find(element => isPage(textOf(element)) || textOf(element).startsWith('http://'))
  // A click marks it, and the button that is let go takes what is marked.
  if (item) send(item, 'click', 'mouseup')
  return { ...tried, switched: item !== undefined, items: items.length }
}
