/*
 * Shows which Velloran is running and offers either a look for updates or, once one is waiting,
 * the restart that installs it. `said` and `waiting` come from the shared update state;
 * `isInFolder` is set here by the answer to a check, and `about` puts the three into one line.
 */
import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal } from '../parts/notes.tsx'
import { action } from '../state/button-action.ts'
import { said, waiting } from '../state/updates.ts'
import { Option } from './option.tsx'

const SAID: Record<string, string> = {
  checking: 'Looking for a newer one',
  available: 'A newer one is on its way',
  progress: 'A newer one is on its way',
  'not-available': 'This is the newest one',
}

export function Updates() {
  const { answer: version } = useAnswer(() => velloran.updater.currentVersion(), [])
  return (
    <section>
      <h2>Updates</h2>
      <Option title={`Velloran ${version ?? ''}`} about={about()}>
        {waiting.value ? (
          <button type="button" class="main" onClick={() => apply()}>
            Restart and update
          </button>
        ) : (
          <button type="button" disabled={check.busy.value} onClick={() => check()}>
            Look for updates
          </button>
        )}
      </Option>
      <Refusal of={check} />
      <Refusal of={apply} />
    </section>
  )
}

/**
 * The order matters: a start from a folder outranks an update that waits, and that outranks the
 * last thing said. A state that `SAID` lacks gives undefined, so no text.
 */
function about(): string | undefined {
  if (isInFolder.value) return 'It was started from a folder, and is as new as that folder is.'
  const { version, triedBefore } = waiting.value ?? {}
  if (!version) return SAID[said.value ?? '']
  return triedBefore ? `${version} is here, and was not installed the last time` : `${version} is here`
}

/** Only an installed Velloran brings itself up to date. */
const isInFolder = signal(false)

const check = action(async () => {
  const answer = await velloran.updater.checkNow()
  // False again after a refused check, so the line about the folder rests on the latest answer.
  isInFolder.value = answer.ok && answer.dev === true
  return answer
})
const apply = action(() => velloran.updater.applyNow())
