import { signal } from '@preact/signals'
import { useEffect, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { Refusal } from '../parts/refusal.tsx'
import { useAnswer } from '../state/answer.ts'
import { action } from '../state/button-action.ts'
import { Option } from './option.tsx'

const SAID: Record<string, string> = {
  checking: 'Looking for a newer one',
  available: 'A newer one is on its way',
  progress: 'A newer one is on its way',
  downloaded: 'A newer one is here',
  'not-available': 'This is the newest one',
}

export function Updates() {
  const { answer: version } = useAnswer(() => velloran.updater.currentVersion(), [])
  const [said, setSaid] = useState<string | undefined>()
  useEffect(() => velloran.updater.onEvent(({ kind }) => setSaid(kind)), [])
  return (
    <section>
      <h2>Updates</h2>
      <Option
        title={`Velloran ${version ?? ''}`}
        about={isInFolder.value ? 'It was started from a folder, and is as new as that folder is' : SAID[said ?? '']}
      >
        {said === 'downloaded' ? (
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

/** Only an installed Velloran brings itself up to date. */
const isInFolder = signal(false)

const check = action(async () => {
  const answer = await velloran.updater.checkNow()
  isInFolder.value = answer.ok && answer.dev === true
  return answer
})
const apply = action(() => velloran.updater.applyNow())
