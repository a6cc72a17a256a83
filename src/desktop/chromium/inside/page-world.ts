// Runs in the page's own world before the page's scripts: puts there what the bridge publishes.
import { tellTitles } from '../../page-side.ts'
import { border } from './border.ts'

document.addEventListener(
  'desktop:door',
  event => {
    const { lend } = border((event as MouseEvent).relatedTarget!, 'page', 'bridge')
    lend((name: string, api: unknown) => {
      Object.defineProperty(globalThis, name, { value: frozen(api), enumerable: true })
    })
  },
  { once: true },
)

function frozen(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value
  for (const member of Object.values(value)) frozen(member)
  return Object.freeze(value)
}

// No page gets a new window. Asked for without a tie to its opener it never sends a request, and the page gets null.
const open = window.open
window.open = address => open.call(window, address, '_blank', 'noopener')

tellTitles()
