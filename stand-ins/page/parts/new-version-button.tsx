import { waiting } from '../state/new-version.ts'
import { go } from '../state/place.ts'
import { settingsPart, UPDATES } from '../state/settings-part.ts'

/** A newer Velloran is here. One that somebody has tried to install before only waits in the settings. */
export function NewVersionButton() {
  if (!waiting.value || waiting.value.triedBefore) return null
  return (
    <button type="button" class="sync" title="A newer Velloran is here" onClick={toUpdates}>
      Update
    </button>
  )
}

function toUpdates(): void {
  settingsPart.value = UPDATES
  go('settings')
}
