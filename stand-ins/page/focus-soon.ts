/** Gives something the focus once it is drawn, unless somebody quick is in a field by then. */
export function focusSoon(find: () => HTMLElement | null): void {
  const from = document.activeElement
  requestAnimationFrame(() => {
    const now = document.activeElement
    if (now === from || now?.matches('body, h1, h2')) find()?.focus()
  })
}
