import { type Hue, type Side, SideName } from './compare-ways.tsx'

type FilmGiven = { src: string; side: Side; name: string; hue: Hue; onError(): void }

/** A film or a sound, to be played where it stands. */
export function Film({ src, side, name, hue, onError }: FilmGiven) {
  return (
    <div class="side">
      <SideName side={side} hue={hue} />
      <div class="view pic">
        {/* biome-ignore lint/a11y/useMediaCaption: a person's own film brings its captions, if it has any */}
        <video src={src} controls aria-label={`${name}, ${side.title}`} onError={onError} />
      </div>
    </div>
  )
}
