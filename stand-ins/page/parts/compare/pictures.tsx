import { effect } from '@preact/signals'
import { useState } from 'preact/hooks'
import { file, project } from '../../state/place.ts'
import { type Hue, pictureWay, type Side, SideName } from './compare-ways.tsx'

type Shown = { src: string; side: Side; name: string }

/** One picture before and after. */
export function Pictures({ earlier, later }: { earlier: Shown; later: Shown }) {
  const [isLying, setLying] = useState(false)
  if (pictureWay.value === 'side') {
    return (
      <div
        class={isLying ? 'two lying' : 'two'}
        onLoadCapture={({ target }) => {
          const { naturalWidth, naturalHeight } = target as HTMLImageElement
          setLying(naturalWidth > naturalHeight)
        }}
      >
        <PictureSide {...earlier} hue="then" />
        <PictureSide {...later} hue="now" />
      </div>
    )
  }
  return <Pile earlier={earlier} later={later} way={pictureWay.value} />
}

export function PictureSide({ src, side, name, hue }: Shown & { hue: Hue }) {
  return (
    <div class="side">
      <SideName side={side} hue={hue} />
      <div class="view pic">
        <Picture src={src} alt={`${name}, ${side.title}`} />
      </div>
    </div>
  )
}

/** As large as its place allows. */
function Picture({ src, alt }: { src: string; alt: string }) {
  const [ratio, measure, isThere] = useRatio()
  return <img class={isThere ? 'there' : ''} src={src} alt={alt} style={{ '--ratio': `${ratio}` }} onLoad={measure} />
}

/** How wide a picture is for its height, once it is there. */
function useRatio(): [ratio: number, measure: (event: { currentTarget: HTMLImageElement }) => void, isThere: boolean] {
  const [ratio, setRatio] = useState<number | undefined>()
  const measure = ({ currentTarget: { naturalWidth, naturalHeight } }: { currentTarget: HTMLImageElement }) => {
    if (naturalHeight > 0) setRatio(naturalWidth / naturalHeight)
  }
  return [ratio ?? 4 / 3, measure, ratio !== undefined]
}

/** One over the other: an edge to draw across them, or the upper one fades. */
function Pile({ earlier, later, way }: { earlier: Shown; later: Shown; way: string }) {
  const [at, setAt] = useState(50)
  const [ratio, measure] = useRatio()
  const label = way === 'over' ? 'Where the two versions meet' : 'How much of the later version shows'
  return (
    <div class="over">
      <header>
        <SideName side={earlier.side} hue="then" />
        <SideName side={later.side} hue="now" />
      </header>
      <div class="field">
        <div class={`pile ${way}`} style={{ '--at': `${at}%`, '--ratio': `${ratio}` }}>
          <img src={earlier.src} alt={`${earlier.name}, ${earlier.side.title}`} />
          <img class="top" src={later.src} alt={`${later.name}, ${later.side.title}`} onLoad={measure} />
          {way === 'over' && <i class="edge" />}
          <input
            type="range"
            value={at}
            aria-label={label}
            onInput={event => setAt(Number(event.currentTarget.value))}
          />
        </div>
      </div>
    </div>
  )
}

/** How large pictures are drawn, and where they begin, in parts of their own size. Both sides always show the same. */
let seen = { by: 1, x: 0, y: 0 }

const LARGEST = 16
/** How far a wheel turns until a picture is twice as large. */
const TWICE = 300

/** With Ctrl, the wheel enlarges the picture under the mouse, and not the window. What is enlarged can be moved. */
export function enlargePictures(): void {
  addEventListener('wheel', turn, { passive: false })
  addEventListener('pointerdown', drag)
  // Else the browser takes the picture along, as if to drop it elsewhere.
  addEventListener('dragstart', event => seen.by > 1 && event.preventDefault())
  // Another file begins whole; another version of it shows the same part.
  effect(() => {
    void [project.value, file.value]
    show({ by: 1, x: 0, y: 0 })
  })
}

function turn(event: WheelEvent): void {
  const picture = pictureUnder(event)
  if (!picture) return
  const { ctrlKey, metaKey, deltaX, deltaY, clientX, clientY } = event
  if (ctrlKey || metaKey) {
    const { left, top, width, height } = picture.getBoundingClientRect()
    const by = Math.min(LARGEST, Math.max(1, seen.by * 2 ** (-deltaY / TWICE)))
    const grown = by / seen.by - 1
    // What lies under the mouse stays there.
    const x = seen.x - ((clientX - left) / width) * seen.by * grown
    const y = seen.y - ((clientY - top) / height) * seen.by * grown
    show({ by, x, y })
  } else if (seen.by > 1) move(picture, -deltaX, -deltaY)
  else return
  event.preventDefault()
}

function drag(event: PointerEvent): void {
  const picture = seen.by > 1 && !(event.target as Element).closest('input') && pictureUnder(event)
  if (!picture) return
  const pull = ({ movementX, movementY }: PointerEvent) => move(picture, movementX, movementY)
  addEventListener('pointermove', pull)
  addEventListener('pointerup', () => removeEventListener('pointermove', pull), { once: true })
}

function move(picture: Element, x: number, y: number): void {
  const { width, height } = picture.getBoundingClientRect()
  show({ ...seen, x: seen.x + (x / width) * seen.by, y: seen.y + (y / height) * seen.by })
}

/** Where the pointer tells the colour of a point, the picture stays as it is. */
const pictureUnder = ({ target }: Event): Element | null =>
  (target as Element).closest('.view.pic:not(.screen), .pile')?.querySelector('img') ?? null

function show({ by, x, y }: typeof seen): void {
  const within = (at: number) => Math.min(0, Math.max(1 - by, at))
  seen = { by, x: within(x), y: within(y) }
  const { style, dataset } = document.documentElement
  dataset.enlarged = String(by > 1)
  for (const [name, value] of [
    ['--by', `${by}`],
    ['--x', `${seen.x * 100}%`],
    ['--y', `${seen.y * 100}%`],
  ] as const)
    style.setProperty(name, value)
}
