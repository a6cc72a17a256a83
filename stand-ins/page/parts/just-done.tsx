/*
 * Shows the message in told until Close sets it to undefined, after which nothing is drawn.
 */
import { told } from '../state/just-done.ts'
import { Icon } from './icon.tsx'

export function JustDone() {
  if (!told.value) return null
  return (
    <div class="note">
      <Icon name="done" />
      <span class="grow">{told.value}</span>
      <button type="button" class="bare" aria-label="Close" onClick={() => (told.value = undefined)}>
        <Icon name="close" />
      </button>
    </div>
  )
}
