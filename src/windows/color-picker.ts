/*
 * Lays an overlay over the primary display and settles one promise with what its page reports.
 * Reports come as window titles; the other way, the page's functions are called by name. Reading
 * of the screen begins after the page has loaded, and each ending runs through the same function,
 * which stops the timer and frees the reader.
 */
import type { Desktop } from '../desktop/desktop.ts'
import {
  hideFromCapture,
  initGdiBindings,
  openScreenColours,
  type ScreenColours,
} from '../hdr-capture/screen-colours.ts'
import { CAPTURE, PICKED, pickerPage } from './color-picker-page.ts'

const LOOK_MS = 16

/** Lets the person pick any colour on the screen; null when they don't, or where it can't be read. */
export async function pickColorLive({ openWindow, screen }: Pick<Desktop, 'openWindow' | 'screen'>) {
  if (!initGdiBindings()) return null
  const { width, height } = screen.primary().bounds
  return new Promise<string | null>(resolve => {
    let colours: ScreenColours | undefined
    let looks: NodeJS.Timeout | undefined
    // May run more than once, as when destroying the window is reported as closed: a second
    // resolve changes nothing, and clearing the reader before the destroy keeps it from being
    // freed twice.
    const done = (colour: string | null) => {
      resolve(colour)
      clearInterval(looks)
      colours?.free()
      colours = undefined
      window.act('destroy')
    }
    const window = openWindow({
      bounds: { x: 0, y: 0, width, height },
      look: 'overlay',
      shown: true,
      rules: {
        titled(title) {
          if (!title.startsWith(CAPTURE)) return done(title.startsWith(PICKED) ? title.slice(PICKED.length) : null)
          const [x, y] = title.slice(CAPTURE.length).split(',').map(Number)
          if (colours && Number.isFinite(x! + y!)) inPage('_palette', colours.palette(colours.cursor()), x, y)
        },
      },
      changed(what) {
        // Where the overlay is a full-screen window, the platform itself takes Escape, to end that.
        if (what === 'blurred' || what === 'unfull' || what === 'closed') done(null)
      },
    })
    const inPage = (name: string, ...values: unknown[]) => void window.page.run(name, ...values).catch(() => {})
    window.onTop(true)
    hideFromCapture(window.handle())

    const follow = () => {
      // If the pick ended while the page was loading, a reader opened now would have nobody to
      // free it.
      if (!window.is.there) return
      const reader = openScreenColours()
      colours = reader
      let seen = ''
      looks = setInterval(() => {
        const at = reader.cursor()
        const place = `${at.x} ${at.y}`
        if (place === seen) return
        seen = place
        const packed = reader.around(at)
        inPage('_upd', packed, middleOf(packed))
      }, LOOK_MS)
    }
    window.page.load(pickerPage()).then(follow, () => done(null))
  })
}

/** The colour of the pixel in the middle. */
function middleOf(packed: string): string {
  return `#${packed.slice(packed.length / 2 - 3, packed.length / 2 + 3)}`
}
