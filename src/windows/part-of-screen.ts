import { pageAddress, pictureAddress } from '../base/data-address.ts'
import type { ColorsPreview } from '../channels/capture.ts'
import type { Bounds, Desktop } from '../desktop/desktop.ts'
import { Picture } from '../desktop/picture.ts'
import {
  type BlurReady,
  type CaptureNeeds,
  captureScreenRaw,
  mayDuplicate,
  platformPicture,
} from '../hdr-capture/capture-screen.ts'
import {
  captureEncodeFor,
  cropBgra8,
  encodeBgra8,
  encodeBgra8ToBlurPlaceholder,
} from '../hdr-capture/picture-quality.ts'
import type { Bgra } from '../hdr-capture/screen-duplication.ts'

const RAW_QUALITY = 92
const PLATFORM_QUALITY = 85

/** Titles by which the page says what the person did. */
const REGION = 'REGION:'
const CANCELLED = 'CANCELLED'
type SnipNeeds = CaptureNeeds & Pick<Desktop, 'openWindow'>

let isOpen = false

/** Lets the person drag over a part of the screen as it was when they asked; null when they don't. */
export async function captureScreenRegion(needs: SnipNeeds, onBlurReady: BlurReady): Promise<ColorsPreview | null> {
  // Keys are easily pressed twice, and the second picture would be one of the overlay.
  if (isOpen) return null
  isOpen = true
  try {
    const part = await selectedPart(needs)
    if (!part) return null
    const { crop, isRaw, selectedAt } = part
    const blur = encodeBgra8ToBlurPlaceholder(crop)
    onBlurReady(blur)
    const begun = performance.now()
    const full = await encodeBgra8(crop, captureEncodeFor(needs.preset()))
    const since = (time: number) => `${Math.round(performance.now() - time)}ms`
    const times = `cropEnc=${since(begun)} totalSinceMouseup=${since(selectedAt)}`
    const what = isRaw ? `crop ${crop.width}x${crop.height}` : 'fallback crop'
    say(`${what} → ${needs.preset()} bytes=${full.length} ${times}`)
    return { full, blur }
  } catch (error) {
    say(`failed: ${(error as Error).message}`)
    return null
  } finally {
    isOpen = false
  }
}

type Selected = { crop: Bgra; isRaw: boolean; selectedAt: number }

async function selectedPart(needs: SnipNeeds): Promise<Selected | null> {
  // Before there is a window that could be in the picture.
  const raw = mayDuplicate() ? captureScreenRaw() : null
  const overlay = openOverlay(needs)
  try {
    const screen = raw ? Picture.fromBgra(raw.pixels, raw.width, raw.height) : await platformPicture(needs.screen)
    const area = screen && (await overlay.select(screen, raw ? RAW_QUALITY : PLATFORM_QUALITY))
    if (!area) return null
    const selectedAt = performance.now()
    const { width, height } = screen
    const crop = cropBgra8(raw ?? { pixels: screen.bgra(), width, height }, area)
    return crop.width > 0 ? { crop, isRaw: raw !== null, selectedAt } : null
  } finally {
    overlay.close()
  }
}

/** Gets ready while the screen is captured, and is seen only once it has the picture. */
function openOverlay({ openWindow, screen }: SnipNeeds) {
  const { bounds, workArea, scale } = screen.primary()
  const devicePx = `${Math.round(bounds.width * scale)}x${Math.round(bounds.height * scale)}`
  say(`display: bounds=${JSON.stringify(bounds)} workArea=${JSON.stringify(workArea)} sf=${scale} devicePx=${devicePx}`)
  let select: (area: Area | null) => void
  const selected = new Promise<Area | null>(resolve => {
    select = resolve
  })
  const window = openWindow({
    bounds,
    look: 'overlay',
    shown: false,
    rules: {
      titled(title) {
        if (title.startsWith(REGION)) select(title.slice(REGION.length).split(',').map(Number) as Area)
        if (title === CANCELLED) select(null)
      },
    },
    changed(what) {
      // Where the overlay is a full-screen window, the platform itself takes Escape, to end that.
      if (what === 'blurred' || what === 'unfull' || what === 'closed') select(null)
    },
  })
  const loaded = window.page.load(snipPage())
  loaded.catch(() => {})
  return {
    /** Answers the area in the picture's own pixels. */
    async select(picture: Picture, quality: number): Promise<Bounds | null> {
      const [backdrop] = await Promise.all([picture.encoded('jpeg', quality), loaded])
      const { width, height } = picture
      await window.page.run('__paintBg', pictureAddress('jpeg', backdrop), width, height).catch(() => {})
      window.place(bounds)
      window.act('show')
      window.onTop(true)
      say(`overlay shown: bounds=${JSON.stringify(bounds)}`)
      const area = await selected
      return area && toPixels(area, picture)
    },
    close: () => window.act('destroy'),
  }
}

/** In the page's pixels, with the size of what it shows of itself. */
type Area = [x: number, y: number, width: number, height: number, pageWidth: number, pageHeight: number]

/** Maps the edges, not the size: areas that touch in the page touch in the picture, too. */
function toPixels([x, y, w, h, pageWidth, pageHeight]: Area, { width, height }: Picture): Bounds {
  const [across, down] = [width / pageWidth, height / pageHeight]
  const [left, top] = [Math.round(x * across), Math.round(y * down)]
  return { x: left, y: top, width: Math.round((x + w) * across) - left, height: Math.round((y + h) * down) - top }
}

function say(line: string): void {
  process.stderr.write(`[Snip] ${line}\n`)
}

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
