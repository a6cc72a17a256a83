import { mergeWaits } from '../../state/changes.ts'
import { get, send } from '../../state/get-and-send.ts'
import { current } from '../../state/projects.ts'
import { save } from '../../state/saving.ts'
import { endMerge } from '../../state/waiting-merge.ts'
import { count } from '../../words.ts'
import { Note, Refusal } from '../refusal.tsx'

/** What others changed, too, and Velloran could not keep in two versions: until somebody chooses, nothing can be saved. */
export function WaitingMerge() {
  // What is being brought together now mostly needs nobody.
  if (!mergeWaits.value || [get, send, save].some(({ busy }) => busy.value)) return null
  const files = current.value?.conflictFiles ?? []
  const what = files.length === 1 ? files[0] : files.length > 1 ? count(files.length, 'file') : 'The same files'
  return (
    <>
      <Note icon="two versions" bad>
        <span class="grow">
          {what} changed here and on the other side. Which version stays? Nothing can be saved before.
        </span>
        <button type="button" disabled={endMerge.busy.value} onClick={() => endMerge('mine')}>
          Keep yours
        </button>
        <button type="button" disabled={endMerge.busy.value} onClick={() => endMerge('theirs')}>
          Keep theirs
        </button>
        <button type="button" disabled={endMerge.busy.value} onClick={() => endMerge('undo')}>
          Not now
        </button>
      </Note>
      <Refusal of={endMerge} />
    </>
  )
}
