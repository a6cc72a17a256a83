/** The second of two quick clicks counts only where the first one did: what it hits may have come there just then. */
export function hearClicks(): void {
  let first: Element | null = null
  addEventListener(
    'click',
    event => {
      const target = event.target as Element
      const spot = target.closest('label') ?? target.closest('button, input, a')
      if (event.detail > 1 && spot !== first) {
        event.preventDefault()
        event.stopPropagation()
      } else first = spot
    },
    { capture: true },
  )
}
