import { useState } from 'preact/hooks'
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
  const [ratio, measure] = useRatio()
  return <img src={src} alt={alt} style={{ '--ratio': `${ratio}` }} onLoad={measure} />
}

/** How wide a picture is for its height, once it is there. */
function useRatio(): [ratio: number, measure: (event: { currentTarget: HTMLImageElement }) => void] {
  const [ratio, setRatio] = useState(4 / 3)
  const measure = ({ currentTarget: { naturalWidth, naturalHeight } }: { currentTarget: HTMLImageElement }) => {
    if (naturalHeight > 0) setRatio(naturalWidth / naturalHeight)
  }
  return [ratio, measure]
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
