/*
 * Shows the strip of earlier captures, with a menu for deleting, copying and limiting them. The
 * list, the one on show and the warning about size are shared signals, so the strip redraws when
 * an action changes them. Each entry is either a colour or a picture, and `Small` decides by
 * `colorHex` what a click does.
 */
import { useEffect } from 'preact/hooks'
import { velloran } from '../../bridge.ts'
import { dayOrClock } from '../../dates.ts'
import { useAnswer } from '../../state/answer.ts'
import {
  addressOf,
  type Capture,
  captures,
  copyCaptures,
  deleteCapture,
  keepWithinLimit,
  refreshCaptures,
  showCapture,
  taken,
  tooMuch,
} from '../../state/screen-picture.ts'
import { Icon } from '../icon.tsx'
import { Menu } from '../menu.tsx'

/** The pictures and colours of this computer. */
export function TakenBefore() {
  // Runs once, when the strip is first mounted, and has to stand before the early return: the list
  // may be empty just because it wasn’t read yet. If reading fails, the strip goes on with what
  // `captures` holds.
  useEffect(() => void refreshCaptures().catch(() => {}), [])
  if (captures.value.length === 0) return null
  const shown = taken.value?.id
  return (
    <footer class="time film">
      <div class="row">
        <div class="grow cut">
          <b>Taken before</b>{' '}
          <span class="soft">{tooMuch.value ? `too much: ${tooMuch.value}` : 'only on this computer'}</span>
        </div>
        <Menu
          label="More"
          class="up"
          items={() => [
            shown !== undefined && { label: 'Delete this picture', act: () => void deleteCapture(shown) },
            { label: 'Save copies of all of them', act: () => void copyCaptures() },
            tooMuch.value !== undefined && { label: 'Always delete the oldest', act: () => void keepWithinLimit() },
          ]}
        >
          <Icon name="more" />
        </Menu>
      </div>
      <ol class="strip" aria-label="Taken before, newest first">
        {captures.value.map(one => (
          <li key={one.uuid}>
            <Small of={one} isShown={one.uuid === shown} />
          </li>
        ))}
      </ol>
    </footer>
  )
}

function Small({ of, isShown }: { of: Capture; isShown: boolean }) {
  const { colorHex, thumbnail, createdAt } = of
  // A capture without a thumbnail gives no address, and then no image is drawn.
  const { answer: src } = useAnswer(async () => thumbnail && addressOf(thumbnail), [of.uuid])
  // A colour goes to the clipboard as text and doesn’t become the capture on show.
  const act = () => (colorHex ? velloran.clipboardWriteText(colorHex) : showCapture(of))
  return (
    <button
      type="button"
      class={isShown ? 'now-at' : ''}
      aria-pressed={isShown}
      title={colorHex ? `Copy ${colorHex}` : undefined}
      onClick={act}
    >
      <span class="thumb" style={{ ...(colorHex && { background: colorHex }) }}>
        {src && <img src={src} alt="" />}
      </span>
      <span>{colorHex ?? dayOrClock(createdAt)}</span>
    </button>
  )
}
