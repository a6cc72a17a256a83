import { velloran } from '../bridge.ts'
import { when } from '../dates.ts'
import { Refusal } from '../parts/refusal.tsx'
import { sentence } from '../reword-refusals.ts'
import { action } from '../state/button-action.ts'
import { send } from '../state/get-and-send.ts'
import { project } from '../state/place.ts'
import { current, take } from '../state/projects.ts'
import { LeaveCloud } from './leave-cloud.tsx'
import { Option, Switch } from './option.tsx'
import { People } from './people.tsx'
import { SaveByItself } from './save-by-itself.tsx'

/** Saving and sending, who can open the project, and leaving the cloud. */
export function SavingAndSharing() {
  const at = current.value
  if (!at) return null
  const isSent = at.vaultAt !== undefined
  return (
    <>
      <SaveByItself of={at} />
      <section>
        <h2>Sending</h2>
        <Switch
          title="Send each save at once"
          about="What others send comes down, too."
          on={at.autoPush === true}
          busy={autoPush.busy.value}
          turn={autoPush}
        />
        <Option
          title="Copy in the cloud"
          about={isSent ? sentTold() : 'There is none. Once it is sent, you can let others in.'}
        >
          {(!isSent || at.unpushedAt || send.busy.value) && (
            <button type="button" disabled={send.busy.value} onClick={() => send()}>
              {send.busy.value ? 'Sending' : 'Send now'}
            </button>
          )}
        </Option>
        <Refusal of={autoPush} />
        <Refusal of={send} />
      </section>
      {isSent && <People name={at.name} />}
      {(isSent || at.cloudDeletedAt) && <LeaveCloud />}
    </>
  )
}

function sentTold(): string {
  const { lastPush, unpushedAt } = current.value!
  if (unpushedAt) return lastPush?.error ? sentence(lastPush.error) : 'Some saves are not sent yet.'
  return lastPush ? `Everything was sent ${when(lastPush.at)}.` : 'Everything is sent.'
}

const autoPush = action(async (on: boolean) => {
  const { set, ...state } = await velloran.vaultSetAutoPush(project.peek()!, on)
  take(state)
  return set
})
