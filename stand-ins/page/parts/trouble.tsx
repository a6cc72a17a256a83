import { addFolder } from '../state/add.ts'
import { refreshChanges, unknown } from '../state/changes.ts'
import { project } from '../state/place.ts'
import { current, refreshProjects } from '../state/projects.ts'
import { save } from '../state/saving.ts'
import { sentence } from '../words.ts'
import { Note, Refusal, Unread } from './note.tsx'

/** Why the project can't be saved, as Velloran found when it last tried by itself. */
const troubleOf = () => (current.value?.status === 'error' ? current.value.detail : undefined)

export const isInTrouble = (): boolean => unknown.value !== undefined || troubleOf() !== undefined

export function Trouble() {
  const why = troubleOf()
  if (why === 'folder not found') return <FolderGone />
  if (unknown.value) return <Unread why={why ?? unknown.value} again={lookAgain} />
  if (!why || save.refused.value) return null
  return (
    <Note icon="warning" bad>
      <span>{sentence(why)}</span>
    </Note>
  )
}

/** A project that was moved by other means goes on where its folder is added. */
function FolderGone() {
  return (
    <>
      <Note icon="warning" bad>
        <span class="grow">
          The folder is not there any more: {project.value}. If it was moved or renamed, show where it is now.
        </span>
        <button type="button" disabled={addFolder.busy.value} onClick={() => addFolder()}>
          Choose the folder
        </button>
      </Note>
      <Refusal of={addFolder} />
    </>
  )
}

async function lookAgain(): Promise<void> {
  await refreshProjects()
  await refreshChanges()
}
