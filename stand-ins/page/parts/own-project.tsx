import { velloran } from '../bridge.ts'
import { nameOf } from '../paths.ts'
import { action } from '../state/button-action.ts'
import { project } from '../state/place.ts'
import { refreshProjects } from '../state/projects.ts'
import { sure } from '../state/question.ts'

/** Parts a copy from the project whose saves it shares, or that others keep from this person. */
export const OwnProject = () => (
  <button type="button" disabled={part.busy.value} onClick={() => part()}>
    {part.busy.value ? 'Parting them' : 'Make it a project of its own'}
  </button>
)

export const part = action(
  async () => {
    const answer = await velloran.vaultRepublishFresh(project.peek()!, {})
    await refreshProjects()
    return answer
  },
  () => {
    const text = 'It is sent as a new one, with these files and a new history. The saves so far stay with the other.'
    return sure(`Make ${nameOf(project.peek()!)} a project of its own?`, text, 'Make it one')
  },
)
