/*
 * Shows the switch for saving by itself. Turning it calls the bridge, and the project state that
 * comes back goes to `take`.
 */
import { type Project, velloran } from '../bridge.ts'
import { Refusal } from '../parts/refusal.tsx'
import { action } from '../state/button-action.ts'
import { project } from '../state/place.ts'
import { quietTime, take } from '../state/projects.ts'
import { Switch } from './option.tsx'

/** Whether and when the project saves what changed without being asked. */
export function SaveByItself({ of }: { of: Project }) {
  return (
    <section>
      <h2>Saving</h2>
      <Switch
        title="Save by itself"
        about={`Once nothing has changed for ${quietTime(of)}.`}
        on={of.autoVersion === true}
        busy={autoVersion.busy.value}
        turn={autoVersion}
      />
      <Refusal of={autoVersion} />
    </section>
  )
}

/**
 * `set` is the outcome that the action returns; the rest of the answer is the project's state.
 */
const autoVersion = action(async (on: boolean) => {
  const { set, ...state } = await velloran.vaultSetAutoVersion(project.peek()!, on)
  take(state)
  return set
})
