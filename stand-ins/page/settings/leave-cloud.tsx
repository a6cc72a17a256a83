/*
 * Offers to delete the project's copy in the cloud or, once `cloudDeletedAt` is set, to bring it
 * back. Both actions call the bridge for the open project and then wait until the projects and the
 * state of the cloud are read again, so that the section can change from one button to the other.
 */
import { velloran } from '../bridge.ts'
import { longDay } from '../dates.ts'
import { Refusal } from '../parts/refusal.tsx'
import { action } from '../state/button-action.ts'
import { checkCloud } from '../state/get-and-send.ts'
import { project } from '../state/place.ts'
import { current, refreshProjects } from '../state/projects.ts'
import { sure } from '../state/question.ts'
import { Option } from './option.tsx'

/** The copy in the cloud goes; the folder stays. */
export function LeaveCloud() {
  const { cloudDeletedAt, cloudDeletedUntil } = current.value!
  return (
    <section>
      <h2>Leaving</h2>
      {cloudDeletedAt ? (
        <Option
          title="The copy in the cloud is deleted"
          about={cloudDeletedUntil ? `It can be brought back until ${longDay(cloudDeletedUntil)}.` : false}
        >
          <button type="button" disabled={bringBack.busy.value} onClick={() => bringBack()}>
            {bringBack.busy.value ? 'Bringing it back' : 'Bring it back'}
          </button>
        </Option>
      ) : (
        <Option
          title="Delete the copy in the cloud"
          about="The folder here stays as it is, and the copy can be brought back for a while."
        >
          <button type="button" disabled={deleteThere.busy.value} onClick={() => deleteThere()}>
            {deleteThere.busy.value ? 'Deleting it' : 'Delete…'}
          </button>
        </Option>
      )}
      <Refusal of={deleteThere} />
      <Refusal of={bringBack} />
    </section>
  )
}

/**
 * `askToDelete` is handed over as the question that belongs to this action. Both refreshes run
 * after a refused deletion as well, and the bridge's answer is returned unchanged.
 */
const deleteThere = action(async () => {
  const answer = await velloran.vaultDeleteFromCloud(project.peek()!)
  await Promise.all([refreshProjects(), checkCloud()])
  return answer
}, askToDelete)

/**
 * The name is read with `peek`, which subscribes nothing to the signal.
 */
function askToDelete(): Promise<boolean> {
  const text = 'Nobody can get or send saves then. The folder here stays as it is.'
  return sure(`Delete the copy of ${current.peek()?.name} in the cloud?`, text, 'Delete it')
}

/**
 * Goes ahead without a question, unlike the deletion.
 */
const bringBack = action(async () => {
  const answer = await velloran.vaultRestoreFromVault(project.peek()!)
  await Promise.all([refreshProjects(), checkCloud()])
  return answer
})
