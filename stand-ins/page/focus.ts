/** Gives something the focus once it is drawn, unless somebody quick is in a field by then. */
export function focusSoon(find: () => HTMLElement | null): void {
  const from = document.activeElement
  requestAnimationFrame(() => {
    const now = document.activeElement
    if (now === from || now?.matches('body, h1, h2')) find()?.focus()
  })
}

/** The parts of a screen, the smallest first. */
const PARTS = ['.talk', '.stage', '.list', '.set > .scroll']

/**
 * What a button does often takes the button itself away: a save its form, a choice its clash, a project the list of them.
 * Whoever uses the keyboard goes on at the heading of what came instead, and where the button comes back, there.
 */
export function keepFocus(): void {
  let last: HTMLElement | undefined
  let parts: string[] = []
  let near: HTMLElement | null | undefined
  addEventListener('focusin', ({ target }) => {
    last = target as HTMLElement
    parts = PARTS.filter(part => last!.closest(part))
    near = last.closest('.set section')?.querySelector('h2')
  })
  addEventListener('focusout', ({ target }) => {
    // Somebody clicked beside it.
    queueMicrotask(() => {
      if (target === last && document.activeElement === document.body && mayHaveFocus(last)) last = undefined
    })
  })
  const mend = () => {
    if (!last || document.activeElement !== document.body) return
    // It is back in a moment.
    if (last.isConnected && last.matches(':disabled')) return
    if (mayHaveFocus(last)) return last.focus({ preventScroll: true })
    const heading = near && mayHaveFocus(near) ? near : headingOf([...parts, '.stage', 'body'])
    const next = document.querySelector<HTMLElement>('.card[aria-current]') ?? heading
    if (next?.matches('h1, h2')) next.tabIndex = -1
    next?.focus({ preventScroll: true })
  }
  // The browser lets go of what is hidden or disabled only once it has drawn that.
  const seen = new MutationObserver(() => requestAnimationFrame(() => setTimeout(mend)))
  seen.observe(document.body, { childList: true, subtree: true, attributeFilter: ['class', 'disabled'] })
}

const mayHaveFocus = (it: HTMLElement) => it.checkVisibility() && !it.matches(':disabled')

function headingOf(parts: string[]): HTMLElement | undefined {
  const all = parts.flatMap(part => [...document.querySelectorAll<HTMLElement>(`${part} :is(h1, h2)`)])
  return all.find(heading => heading.checkVisibility() && !heading.closest('button'))
}
