import { useEffect, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { Refusal } from '../parts/note.tsx'
import { type Look, look, setLook } from '../state/look.ts'
import { Option } from './option.tsx'

const LOOKS: [Look, string][] = [
  ['auto', 'As the system'],
  ['light', 'Light'],
  ['dark', 'Dark'],
]
const STEP = 0.1

export function LookSettings() {
  const [zoom, setZoom] = useState<number | undefined>()
  useEffect(() => {
    void velloran.zoomGet().then(setZoom)
    return velloran.onZoomChange(setZoom)
  }, [])
  const turn = (by: number) => async () => setZoom(await velloran.zoomSet((zoom ?? 1.2) + by))
  return (
    <section>
      <h2>Look</h2>
      <Option title="Colours">
        <span class="pick" role="radiogroup" aria-label="Colours">
          {LOOKS.map(([name, label]) => (
            <label key={name}>
              <input type="radio" name="look" checked={look.value === name} onChange={() => setLook(name)} />
              {label}
            </label>
          ))}
        </span>
      </Option>
      <Refusal of={setLook} />
      <Option title="Size of everything" about={zoom !== undefined && `${Math.round((zoom / 1.2) * 100)} %`}>
        <span class="row">
          <button type="button" onClick={turn(-STEP)} aria-label="Smaller">
            −
          </button>
          <button type="button" onClick={turn(STEP)} aria-label="Larger">
            +
          </button>
        </span>
      </Option>
    </section>
  )
}
