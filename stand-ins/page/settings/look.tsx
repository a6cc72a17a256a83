import { useEffect, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { Refusal } from '../parts/notes.tsx'
import { Pick, type Way } from '../parts/pick.tsx'
import { look, setLook, USUAL_ZOOM, ZOOM_STEP, zoomBy } from '../state/look.ts'
import type { Look } from '../state/own-settings.ts'
import { Option } from './option.tsx'

const LOOKS: Way<Look>[] = [
  { way: 'auto', label: 'As the system' },
  { way: 'light', label: 'Light' },
  { way: 'dark', label: 'Dark' },
]

export function LookSettings() {
  const [zoom, setZoom] = useState<number | undefined>()
  useEffect(() => {
    void velloran.zoomGet().then(setZoom)
    return velloran.onZoomChange(setZoom)
  }, [])
  return (
    <section>
      <h2>Look</h2>
      <Option title="Colours">
        <Pick name="Colours" of={LOOKS} chosen={look.value} choose={setLook} />
      </Option>
      <Refusal of={setLook} />
      <Option title="Size of everything" about={zoom !== undefined && `${Math.round((zoom / USUAL_ZOOM) * 100)} %`}>
        <span class="row">
          <button type="button" onClick={() => zoomBy(-ZOOM_STEP)} aria-label="Smaller">
            −
          </button>
          <button type="button" onClick={() => zoomBy(ZOOM_STEP)} aria-label="Larger">
            +
          </button>
        </span>
      </Option>
    </section>
  )
}
