import { velloran } from '../bridge.ts'
import { action } from './button-action.ts'
import { orChoose } from './get-and-send.ts'
import { enter } from './open-project.ts'
import { place, project } from './place.ts'
import { current, isFolderGone, refreshProjects } from './projects.ts'
import { sure } from './question.ts'

/** Takes the open project off the list, as one that was added by mistake. Nothing is deleted. */
export const takeOff = action(
  async () => {
    const root = project.peek()!
    const { removed } = await velloran.vaultRemoveProject(root)
    await refreshProjects()
    if (removed.ok && root === project.peek()) enter()
    return removed
  },
  async () => {
    const text = 'It is saved no more. Its folder stays as it is, with its history: add it again, and that goes on.'
    return isFolderGone.peek() || sure(`Take ${current.peek()?.name} off the list?`, text, 'Take it off the list')
  },
)

/** Deletes the copy of the open project on this computer, where the cloud has all of it. */
export const deleteCopy = action(
  async () => {
    const root = project.peek()!
    const answer = await velloran.vaultOffload(root)
    if (answer.ok && root === project.peek()) place.value = { screen: 'projects' }
    await refreshProjects()
    return orChoose(answer)
  },
  () => {
    const text =
      'You can get it again from the cloud. It stays if any of its files are only here, temporary ones aside.'
    return sure(`Remove ${current.peek()?.name} from this computer?`, text, 'Remove it here')
  },
)
