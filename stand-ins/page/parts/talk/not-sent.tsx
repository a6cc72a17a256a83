/*
 * Offers to send the project, with the button shut while a send is under way and a refusal of that
 * send told just above it.
 */
import { send } from '../../state/get-and-send.ts'
import { Empty } from '../nothing-to-list.tsx'
import { Refusal } from '../refusal.tsx'

/** Only what is in the cloud can be talked about. */
export function NotSent() {
  return (
    <Empty title="Talk begins in the cloud.">
      <p>Send the project, and the people you share it with can answer.</p>
      <Refusal of={send} />
      <button type="button" class="main" disabled={send.busy.value} onClick={() => send()}>
        {send.busy.value ? 'Sending' : 'Send it'}
      </button>
    </Empty>
  )
}
