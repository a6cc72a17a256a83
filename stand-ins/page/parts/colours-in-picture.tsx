/*
 * Reads single pixels of a screen picture from a canvas that `draw` fills once the full picture
 * has loaded. Until then the button shows `blur`, there is no canvas, and so no colour is told or
 * copied. Places are kept as fractions of the picture, from 0 to just under 1, so that the
 * pointer, the arrow keys, the label and the canvas agree whatever size the picture is shown at.
 */
import { useRef, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { keepColour, keepPicture } from '../state/captures.ts'
import { taken } from '../state/screen-picture.ts'

type Point = { x: number; y: number }

/** The picture; under the pointer it tells its colour, and a click copies that. The arrow keys move there, too. */
export function ColoursInPicture({ full, blur }: { full: string | null; blur: string }) {
  const pixels = useRef<HTMLCanvasElement | undefined>(undefined)
  const [ratio, setRatio] = useState(16 / 9)
  const [at, setAt] = useState<Point | undefined>()
  const [copied, setCopied] = useState<string | undefined>()
  const colourOf = (point: Point | undefined) => point && pixels.current && colourAt(pixels.current, point)
  const colour = colourOf(at)

  // Runs for the blurred picture as well, which gives only its proportions.
  const draw = ({ currentTarget: picture }: { currentTarget: HTMLImageElement }) => {
    setRatio(picture.naturalWidth / picture.naturalHeight)
    if (!full) return
    const canvas = document.createElement('canvas')
    canvas.width = picture.naturalWidth
    canvas.height = picture.naturalHeight
    canvas.getContext('2d', { willReadFrequently: true })!.drawImage(picture, 0, 0)
    pixels.current = canvas
    // A picture that has an id already is not kept again. If keeping it fails, the colours can
    // still be read.
    if (!taken.peek()?.id) void keepPicture(full, canvas).catch(() => {})
  }
  const copy = async (event: MouseEvent & Pointed) => {
    // A finger comes without moving there first, and a key without a place.
    const point = event.detail > 0 ? pointOf(event) : at
    // Read anew from `point`, since a tap may land where `at` has not been yet.
    const chosen = colourOf(point)
    if (!chosen) return
    setAt(point)
    await velloran.clipboardWriteText(chosen)
    // Reached only once the clipboard has taken the text, so "copied" is not claimed after a
    // failure.
    setCopied(chosen)
    void keepColour(chosen).catch(() => {})
  }
  const step = (event: KeyboardEvent) => {
    const [x, y] = STEPS[event.key] ?? []
    const { width = 1, height = 1 } = pixels.current ?? {}
    if (x === undefined || y === undefined) return
    // One press moves by one pixel of the real picture, or by 20 with Shift: at a width of 1920,
    // from 0.5 to 0.5 + 20 / 1920, about 0.5104.
    const far = event.shiftKey ? 20 : 1
    const from = at ?? { x: 0.5, y: 0.5 }
    setAt({ x: within(from.x + (x * far) / width), y: within(from.y + (y * far) / height) })
  }
  return (
    <div class="view pic screen">
      <button
        type="button"
        class={full ? '' : 'blurred'}
        style={{ '--ratio': `${ratio}` }}
        aria-busy={!full}
        onPointerMove={event => setAt(pointOf(event))}
        onPointerLeave={() => setAt(undefined)}
        onKeyDown={step}
        onClick={copy}
      >
        <img src={full ?? blur} alt="What was on the screen. The arrow keys choose a colour" onLoad={draw} />
        {at && colour && (
          <output class={at.x > 0.7 ? 'left' : ''} style={{ '--x': `${at.x * 100}%`, '--y': `${at.y * 100}%` }}>
            <i style={{ background: colour }} />
            {colour}
            <small>{copied === colour ? 'copied' : 'click to copy'}</small>
          </output>
        )}
      </button>
    </div>
  )
}

const STEPS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}
type Pointed = { offsetX: number; offsetY: number; currentTarget: HTMLElement }
const pointOf = ({ offsetX, offsetY, currentTarget: { clientWidth, clientHeight } }: Pointed): Point => ({
  x: within(offsetX / clientWidth),
  y: within(offsetY / clientHeight),
})
/**
 * A part of 1 would fall outside: at a width of 1920 it gives column 1920, while the last is 1919.
 * 0.9999 gives 1919.
 */
const within = (part: number) => Math.min(0.9999, Math.max(0, part))

/** "#f7e2bf" */
function colourAt(picture: HTMLCanvasElement, { x, y }: Point): string {
  const place = [Math.floor(x * picture.width), Math.floor(y * picture.height)] as const
  const { data } = picture.getContext('2d')!.getImageData(...place, 1, 1)
  // The fourth byte, the opacity, is dropped. The padding keeps two digits for each part, so 7
  // becomes "07"; 247, 226, 191 become "#f7e2bf".
  return `#${[...data.slice(0, 3)].map(part => part.toString(16).padStart(2, '0')).join('')}`
}
