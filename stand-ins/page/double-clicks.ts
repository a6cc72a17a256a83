/**
 * The second of two quick clicks counts only where the first one did, and while that says the same: what it hits may have
 * come there just then.
 */
export function hearDoubleClicks(): void {
  let first: Element | null = null
  let said: string | undefined
  addEventListener(
    'click',
    event => {
      const target = event.target as Element
      const spot = target.closest('label') ?? target.closest('button, input, a')
      const says = spot?.textContent.replace(/\d/g, '')
      if (event.detail > 1 && (spot !== first || says !== said)) {
        event.preventDefault()
        event.stopPropagation()
        return
      }
      first = spot
      said = says
    },
    { capture: true },
  )
}
