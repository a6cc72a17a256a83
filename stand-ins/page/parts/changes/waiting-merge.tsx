import { velloran } from '../../bridge.ts'
import { count } from '../../counts-and-sizes.ts'
import { action } from '../../state/button-action.ts'
import { mergeWaits, refreshChanges } from '../../state/changes.ts'
import { checkCloud, get, send } from '../../state/get-and-send.ts'
import { project } from '../../state/place.ts'
import { current, refreshProjects } from '../../state/projects.ts'
import { save } from '../../state/saving.ts'
import { refreshTime } from '../../state/time-line.ts'
import { Note, Refusal } from '../refusal.tsx'

/** What others changed, too, and Velloran could not keep in two versions: until somebody chooses, nothing can be saved. */
export function WaitingMerge() {
  if (!mergeWaits.value) return null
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

/** Ends the merge that waits: by one side's files, or as if it had never begun. */
const endMerge = action(async (how: 'mine' | 'theirs' | 'undo') => {
  const at = project.peek()!
  const ended = await (how === 'undo' ? velloran.vaultAbortMerge(at) : velloran.vaultResolve(at, how))
  // They were refused because it waited.
  if (ended.ok) for (const one of [save, get, send]) one.forget()
  await Promise.all([refreshProjects(), refreshChanges(), refreshTime(), checkCloud()])
  return ended
})
