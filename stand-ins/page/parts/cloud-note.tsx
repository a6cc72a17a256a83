import { sentence } from '../reword-refusals.ts'
import { get, send, standing } from '../state/get-and-send.ts'
import { current } from '../state/projects.ts'
import { Note } from './refusal.tsx'

/** One quiet line while the cloud can't be reached, unless something that was asked for says so already. */
export function CloudNote() {
  const { state, error } = standing.value ?? {}
  if (send.refused.value || get.refused.value) return null
  if (state === 'offline') {
    return (
      <Note icon="offline">
        <span>
          The cloud does not answer. You can go on saving
          {current.value?.unpushedAt ? ': your saves wait to be sent' : ''}.
        </span>
      </Note>
    )
  }
  // A line of its own may be on this computer alone.
  if (state === 'failed' && error && !error.includes('no such branch')) {
    return (
      <Note icon="offline">
        <span>{sentence(error)}</span>
      </Note>
    )
  }
  return null
}
