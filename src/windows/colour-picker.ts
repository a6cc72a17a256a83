/*
 * Shows a page over the primary display and gives back the colour chosen there. The main side
 * looks at the cursor on a timer and sends the pixels around it to the page's _upd; the page
 * answers by changing its title, which arrives at the titled rule as a pick, a request for a
 * palette, or an end. The page's script is a function of this same module, passed on as source
 * text. Each ending runs through done, which frees the screen reader.
 */
import { pageAddress } from '../base/data-address.ts'
import type { Desktop } from '../desktop/desktop.ts'
import type { PaletteEntry } from '../hdr-capture/screen-colours.ts'
import {
  hideFromCapture,
  initGdiBindings,
  openScreenColours,
  type ScreenColours,
} from '../hdr-capture/screen-colours.ts'

const LOOK_MS = 16

/** Titles by which the page says what the person did. */
const PICKED = 'PICKED:'
const CAPTURE = 'CAPTURE:'
/**
 * Has neither prefix, and so ends the pick with null like other titles without one.
 */
const CANCELLED = 'CANCELLED'

/** Lets the person pick any colour on the screen; null when they don't, or where it can't be read. */
export async function pickColorLive({ openWindow, screen }: Pick<Desktop, 'openWindow' | 'screen'>) {
  if (!initGdiBindings()) return null
  const { width, height } = screen.primary().bounds
  return new Promise<string | null>(resolve => {
    let colours: ScreenColours | undefined
    let looks: NodeJS.Timeout | undefined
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
          // CAPTURE:400,300,1 gives x 400 and y 300; the third number is dropped. A missing or
          // unreadable coordinate makes the sum NaN, and no palette is sent.
          const [x, y] = title.slice(CAPTURE.length).split(',').map(Number)
          if (colours && Number.isFinite(x! + y!)) callPage('_palette', colours.palette(colours.cursor()), x, y)
        },
      },
      changed(what) {
        // Where the overlay is a full-screen window, the platform itself takes Escape, to end that.
        if (what === 'blurred' || what === 'unfull' || what === 'closed') done(null)
      },
    })
    const callPage = (name: string, ...values: unknown[]) => void window.page.run(name, ...values).catch(() => {})
    window.onTop(true)
    hideFromCapture(window.handle())

    const follow = () => {
      if (!window.is.there) return
      const reader = openScreenColours()
      colours = reader
      let seen = ''
      looks = setInterval(() => {
        const at = reader.cursor()
        const place = `${at.x} ${at.y}`
        // A cursor at rest costs no reading, but a screen that changes under it is not looked at
        // again until it moves.
        if (place === seen) return
        seen = place
        const packed = reader.around(at)
        callPage('_upd', packed, middleOf(packed))
      }, LOOK_MS)
    }
    window.page.load(pickerPage()).then(follow, () => done(null))
  })
}

/** The colour of the pixel in the middle. */
function middleOf(packed: string): string {
  // Six digits stand for each pixel: with 9 pixels, so 54 digits, this cuts from 24 to 30, which
  // is the fifth pixel. The number of pixels must be odd for the cut to fall on one.
  return `#${packed.slice(packed.length / 2 - 3, packed.length / 2 + 3)}`
}

/** The clear page over the whole screen, with a magnifying glass at the pointer. */
function pickerPage(): string {
  // The constants reach the script as arguments, because the function's source text carries no
  // surrounding scope with it. The rule for hidden needs its !important, as the palette's display:
  // flex would otherwise win over it.
  const html = `<!doctype html><meta charset="utf-8"><style>
*{box-sizing:border-box}
html{height:100%;cursor:crosshair;user-select:none;overflow:hidden;font:12px/1.4 system-ui,sans-serif;color:#fff}
body>*{position:fixed}
hr{margin:0;border:0;background:#fff;outline:1px solid #0006}
#label{display:grid;grid-template-columns:auto auto 1fr;gap:2px 8px;align-items:center;padding:8px 10px;border-radius:8px;background:#000d;white-space:nowrap}
#label i{width:14px;height:14px;border-radius:4px;border:1px solid #fff8}
#label small{grid-column:1/4;opacity:.75}
canvas{border-radius:50%;box-shadow:0 0 0 2px #fff,0 2px 12px #0009}
#palette{display:flex;gap:10px;padding:12px;border-radius:12px;background:#111}
#palette button{display:grid;justify-items:center;gap:4px;padding:0;border:0;background:none;color:inherit;font:inherit;cursor:pointer}
#palette i{width:28px;height:28px;border-radius:50%;border:1px solid #fff8}
[hidden]{display:none!important}
</style><hr id="across"><hr id="down"><div id="label"><i></i><b></b><span></span>
<small>Click to select · Right-click for palette · Esc to cancel</small></div><canvas width="140" height="140"></canvas>
<div id="palette" hidden></div>
<script>(${inPage})('${PICKED}', '${CAPTURE}', '${CANCELLED}')</script>`
  return pageAddress(html)
}

/** Runs in the page: all that it uses must stand in it. */
function inPage(picked: string, capture: string, cancelled: string): void {
  // The glass size must equal the canvas's width and height in the markup.
  const [GLASS, EDGE] = [140, 8]
  const at = (id: string) => document.getElementById(id)!
  const [palette, label] = [at('palette'), at('label')]
  const canvas = document.querySelector('canvas')!
  const pen = canvas.getContext('2d')!
  let current = '#000000'
  let captures = 0

  const place = (element: HTMLElement, x: number, y: number, width?: number, height?: number) => {
    Object.assign(element.style, { left: `${x}px`, top: `${y}px` })
    if (width) Object.assign(element.style, { width: `${width}px`, height: `${height}px` })
  }
  const follow = (x: number, y: number) => {
    place(at('across'), x - 10, y, 21, 1)
    place(at('down'), x, y - 10, 1, 21)
    place(label, x + 20, y + 10)
    // The glass changes sides near an edge: in a window 1920 wide, x 1800 puts it at 1640, so that
    // it ends 20 short of the pointer.
    place(canvas, x + 170 > innerWidth ? x - 160 : x + 30, y < 220 ? y + 30 : y - 220)
  }
  const show = (hex: string) => {
    // Relies on the order of the label's children in the markup: swatch, name, numbers.
    const [swatch, name, rgb] = label.children as unknown as HTMLElement[]
    swatch!.style.background = hex
    name!.textContent = hex.toUpperCase()
    rgb!.textContent = `rgb(${[1, 3, 5].map(digit => Number.parseInt(hex.slice(digit, digit + 2), 16)).join(', ')})`
  }
  /** Answers whether there was a palette. */
  const dismiss = () => {
    const wasOpen = !palette.hidden
    palette.hidden = true
    palette.replaceChildren()
    return wasOpen
  }

  addEventListener('mousemove', ({ clientX, clientY }) => follow(clientX, clientY))
  addEventListener('mousedown', ({ button }) => {
    // Only the left button counts here. A right press comes before its contextmenu, and closing
    // the palette already now would make contextmenu ask for a new one.
    if (button === 0 && !dismiss()) document.title = picked + current
  })
  addEventListener('contextmenu', event => {
    event.preventDefault()
    // The number makes it another title than the one before: otherwise nobody is told.
    if (!dismiss()) document.title = capture + [event.clientX, event.clientY, ++captures].join()
  })
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape' && !dismiss()) document.title = cancelled
  })
  follow(-GLASS * 2, -GLASS * 2)

  Object.assign(window, {
    /** Six hex digits for each pixel around the pointer, and the colour in their middle. */
    _upd(packed: string, hex: string) {
      current = hex
      show(hex)
      // 54 digits are 9 pixels, so 3 a side and cells of about 46.7. The drawn sizes are rounded
      // up so that no gaps show between cells.
      const side = Math.floor(Math.sqrt(packed.length / 6))
      const cell = GLASS / side
      pen.clearRect(0, 0, GLASS, GLASS)
      for (let i = 0; i < side * side; i++) {
        pen.fillStyle = `#${packed.slice(i * 6, i * 6 + 6)}`
        pen.fillRect((i % side) * cell, Math.floor(i / side) * cell, Math.ceil(cell), Math.ceil(cell))
      }
      const middle = Math.floor(side / 2) * cell
      Object.assign(pen, { lineWidth: 2, strokeStyle: '#fffc' })
      pen.strokeRect(middle, middle, cell, cell)
    },
    _palette(entries: PaletteEntry[], x: number, y: number) {
      if (!entries?.length) return
      palette.replaceChildren(
        ...entries.map(({ hex, pct }) => {
          const button = document.createElement('button')
          button.title = `${hex.toUpperCase()}, ${pct.toFixed(1)}%`
          const swatch = document.createElement('i')
          swatch.style.background = hex
          button.append(swatch, `${Math.round(pct)}%`)
          // Stopped here, the press does not reach the window's listener, which would take it for
          // a click that closes the palette.
          swatch.addEventListener('mousedown', event => {
            event.stopPropagation()
            document.title = picked + hex
          })
          return button
        }),
      )
      // Has to be shown before it is measured, as a hidden element has no size.
      palette.hidden = false
      const { width, height } = palette.getBoundingClientRect()
      // Goes 20 past the pointer, or before it when that would come within 8 of the end: size 200
      // at 1800 of 1920 lands at 1580. The result is at least 8.
      const beside = (near: number, size: number, end: number) =>
        Math.max(EDGE, near + 20 + size > end - EDGE ? near - size - 20 : near + 20)
      place(palette, beside(x, width, innerWidth), beside(y, height, innerHeight))
    },
  })
}
