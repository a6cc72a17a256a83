// Runs beside every page and every frame in it, in the bridge's world: keys that are the main process's, what the person
// touches, and the titles that the page's script sets.
import { shortcutKey } from '../../../base/shortcut-key.ts'
import { asText } from '../message-text.ts'

/** A function of the browser, in this world only. */
declare const desktopToMain: (text: string) => void
/** What the window was opened with. */
declare const desktopKeys: Array<{ key: string; ctrl?: true; shift?: true }>
declare const desktopIcon: string | undefined

const tell = (own: string, ...values: unknown[]): void => desktopToMain(asText({ own, values }))

addEventListener(
  'keydown',
  event => {
    if (!event.isTrusted) return
    tell('touched')
    const pressed = shortcutKey(event).toLowerCase()
    const rule = desktopKeys.findIndex(
      ({ key, ctrl, shift }) => key === pressed && (!ctrl || event.ctrlKey) && (!shift || event.shiftKey),
    )
    if (rule < 0) return
    event.preventDefault()
    event.stopImmediatePropagation()
    tell('key', rule)
  },
  true,
)
addEventListener('mousedown', event => event.isTrusted && tell('touched'), true)
document.addEventListener('desktop:titled', event => tell('titled', String((event as CustomEvent).detail)))

// A window shows the icon of its page.
document.addEventListener('DOMContentLoaded', () => {
  if (window !== top || !desktopIcon || document.querySelector('link[rel~=icon]')) return
  document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: desktopIcon }))
})
