/*
 * Lets the user choose the colours and the size of everything. The zoom is shown as a percentage
 * of `USUAL_ZOOM`, and a choice is turned back into a zoom and sent over the bridge. The field is
 * set by what `onZoomChange` reports, not by the choice itself.
 */
import { useEffect, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { Refusal } from '../parts/notes.tsx'
import { Pick, type Way } from '../parts/pick.tsx'
import { look, setLook, USUAL_ZOOM } from '../state/look.ts'
import type { Look } from '../state/own-settings.ts'
import { Option } from './option.tsx'

const LOOKS: Way<Look>[] = [
  { way: 'auto', label: 'As the system' },
  { way: 'light', label: 'Light' },
  { way: 'dark', label: 'Dark' },
]

/**
 * A zoom between these, say 110 %, is added and sorted in below, as a select can only show a value
 * that it has an option for.
 */
const SIZES = [75, 100, 125, 150, 175, 200]
/**
 * Rounded, because 1.1 times 100 is not exactly 110 in floating point and would make an odd
 * option.
 */
const percentOf = (zoom: number) => Math.round((zoom / USUAL_ZOOM) * 100)

export function LookSettings() {
  const [zoom, setZoom] = useState<number | undefined>()
  useEffect(() => {
    void velloran.zoomGet().then(setZoom)
    // What this returns is the effect's cleanup, run when the section goes.
    return velloran.onZoomChange(setZoom)
  }, [])
  return (
    <section>
      <h2>Look</h2>
      <Option title="Colours">
        <Pick name="Colours" of={LOOKS} chosen={look.value} choose={setLook} />
      </Option>
      <Refusal of={setLook} />
      {/* Buttons for larger and smaller would move away from under the mouse with the first click. */}
      <Option title="Size of everything">
        <select
          aria-label="Size of everything"
          value={zoom === undefined ? '' : `${percentOf(zoom)}`}
          disabled={zoom === undefined}
          onChange={event => velloran.zoomSet((Number(event.currentTarget.value) / 100) * USUAL_ZOOM)}
        >
          {[...new Set([...SIZES, ...(zoom === undefined ? [] : [percentOf(zoom)])])]
            .sort((a, b) => a - b)
            .map(size => (
              <option key={size} value={`${size}`}>
                {size} %
              </option>
            ))}
        </select>
      </Option>
    </section>
  )
}
