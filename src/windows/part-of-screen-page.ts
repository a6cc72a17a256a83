import { pageAddress } from '../base/data-address.ts'

/** Titles by which the page says what the person did. */
export const REGION = 'REGION:'
export const CANCELLED = 'CANCELLED'

/** The page over the whole screen, in which somebody drags over what they want of it. */
export function snipPage(): string {
  const html = `<!doctype html><meta charset="utf-8"><style>
html{cursor:crosshair;user-select:none;background:#000;font:13px/1.4 system-ui,sans-serif}
canvas{position:fixed;inset:0;width:100vw;height:100vh}
i{position:fixed;background:#000;opacity:.35}
svg{position:fixed;inset:0;width:100vw;height:100vh}
rect{fill:none;stroke:#fff;shape-rendering:crispEdges}
rect+rect{stroke:#000;stroke-dasharray:4;animation:.4s linear infinite move}
@keyframes move{to{stroke-dashoffset:-8}}
p{position:fixed;margin:0;padding:2px 8px;border-radius:6px;background:#000c;color:#fff;white-space:nowrap}
#hint{top:8px;left:50%;transform:translateX(-50%);padding:8px 14px}
</style><canvas></canvas><i></i><i></i><i></i><i></i><svg><rect/><rect/></svg><p id="hint">Drag to select · Esc to cancel</p>
<p id="size" hidden></p><script>(${inPage})('${REGION}', '${CANCELLED}')</script>`
  return pageAddress(html)
}

/** Runs in the page: all that it uses must stand in it. */
function inPage(region: string, cancelled: string): void {
  const canvas = document.querySelector('canvas')!
  const veils = [...document.querySelectorAll('i')]
  const outlines = document.querySelectorAll('rect')
  const hint = document.getElementById('hint')!
  const size = document.getElementById('size')!
  type Point = { clientX: number; clientY: number }
  let start: Point | undefined
  let now: Point = { clientX: 0, clientY: 0 }
  let waits = false

  const selection = () => {
    const { clientX: x, clientY: y } = start ?? now
    const [left, top] = [Math.min(x, now.clientX), Math.min(y, now.clientY)]
    return { left, top, width: Math.abs(x - now.clientX), height: Math.abs(y - now.clientY) }
  }
  /** Above, below, left and right of the selection: until there is one, the first covers all. */
  const draw = () => {
    waits = false
    const { left, top, width, height } = selection()
    const [right, bottom] = [left + width, top + height]
    const sides = start
      ? [
          [0, 0, innerWidth, top],
          [0, bottom, innerWidth, innerHeight - bottom],
          [0, top, left, height],
          [right, top, innerWidth - right, height],
        ]
      : [[0, 0, innerWidth, innerHeight]]
    veils.forEach((veil, i) => {
      const [x, y, w, h] = sides[i] ?? [0, 0, 0, 0]
      veil.style.cssText = `left:${x}px;top:${y}px;width:${w}px;height:${h}px`
    })
    for (const outline of outlines) {
      for (const [name, value] of Object.entries({ x: left, y: top, width, height }))
        outline.setAttribute(name, `${value}`)
    }
    size.hidden = !start
    // A browser draws this page as large as the person has all others.
    const zoom = outerWidth / innerWidth
    size.textContent = `${Math.round(width * zoom)} × ${Math.round(height * zoom)}`
    size.style.cssText = `left:${right + 8}px;top:${bottom - 20}px`
  }

  addEventListener('mousedown', event => {
    start = now = event
    hint.hidden = true
    draw()
  })
  addEventListener('mousemove', event => {
    if (!start) return
    now = event
    if (!waits) requestAnimationFrame(draw)
    waits = true
  })
  addEventListener('mouseup', event => {
    if (!start) return
    now = event
    const { left, top, width, height } = selection()
    const isMeant = width >= 4 && height >= 4
    document.title = isMeant ? region + [left, top, width, height, innerWidth, innerHeight].join() : cancelled
  })
  addEventListener('keydown', event => {
    if (event.key === 'Escape') document.title = cancelled
  })
  addEventListener('resize', draw)
  draw()

  Object.assign(window, {
    /** Shows the captured screen, pixel for pixel. */
    async __paintBg(address: string, width: number, height: number) {
      const picture = new Image()
      picture.src = address
      // Its `decode` would wait until the page is seen.
      await new Promise(ended => (picture.onload = picture.onerror = ended))
      Object.assign(canvas, { width, height })
      canvas.getContext('2d')!.drawImage(picture, 0, 0)
    },
  })
}
