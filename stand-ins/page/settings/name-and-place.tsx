/*
 * Renames the open project, moves its folder, tells which copies share its saves, and takes it off
 * the list. `rename` and `move` send their call over the bridge and read the projects again before
 * they end, so that the name and the folder shown can follow. A move also leads the user along to
 * the new folder, if the project is still the open one.
 */
import { velloran } from '../bridge.ts'
import { Refusal } from '../parts/notes.tsx'
import { OwnProject, part } from '../parts/own-project.tsx'
import { listed } from '../people-names.ts'
import { action } from '../state/button-action.ts'
import { onlyReads } from '../state/get-and-send.ts'
import { openProject } from '../state/open-project.ts'
import { go, project } from '../state/place.ts'
import { current, otherCopies, refreshProjects } from '../state/projects.ts'
import { takeOff } from '../state/remove-project.ts'
import { Option } from './option.tsx'

export function NameAndPlace() {
  // It is also the key of the input: a default value counts only when the input is made, so a
  // changed name needs a new input.
  const name = current.value?.name ?? ''
  return (
    <>
      <section>
        <h2>Name</h2>
        {onlyReads.value ? (
          <Option title={name} about="Whoever can change the project can rename it." />
        ) : (
          <form
            class="opt"
            onSubmit={event => {
              event.preventDefault()
              // Trimmed before it is compared, so blanks around the old name start no renaming.
              const next = String(new FormData(event.currentTarget).get('name')).trim()
              if (next !== name) void rename(next)
            }}
          >
            <input
              type="text"
              name="name"
              aria-label="Name of the project"
              defaultValue={name}
              key={name}
              // `givenName` cuts longer ones off.
              maxLength={60}
            />
            <button type="submit" disabled={rename.busy.value}>
              {rename.busy.value ? 'Renaming it' : 'Rename it'}
            </button>
          </form>
        )}
        <Refusal of={rename} />
      </section>
      <section>
        <h2>Place</h2>
        <Option title="Folder on this computer" about={project.value}>
          <button type="button" disabled={move.busy.value} onClick={() => move()}>
            {move.busy.value ? 'Moving it' : 'Move it…'}
          </button>
        </Option>
        <Refusal of={move} />
        {otherCopies.value.length > 0 && (
          <Option
            title={`It shares its saves with ${listed(otherCopies.value.map(other => other.name))}`}
            about="What you send from one comes to the other."
          >
            <OwnProject />
          </Option>
        )}
        <Refusal of={part} />
      </section>
      <section>
        <h2>Leaving</h2>
        <Option
          title="Velloran keeps its history"
          about="Off the list, it is saved no more. The folder and its history stay."
        >
          <button type="button" disabled={takeOff.busy.value} onClick={() => takeOff()}>
            Take it off the list
          </button>
        </Option>
        <Refusal of={takeOff} />
      </section>
    </>
  )
}

const rename = action(async (name: string) => {
  const answer = await velloran.vaultRenameProject(project.peek()!, name)
  await refreshProjects()
  return answer
})

const move = action(async () => {
  // Held from the start, as another project may be opened while the folder is picked or moved.
  const root = project.peek()!
  const chosen = await velloran.vaultPickFolder(undefined, root)
  // Without a chosen folder nothing is moved, and the picker's answer becomes that of the whole
  // action.
  if (!chosen.ok) return chosen
  const answer = await velloran.vaultRelocateProject(root, chosen.path)
  await refreshProjects()
  // Only somebody who is still at this project is led to its new folder. The place may name the
  // old path or the new one by then, so both count.
  if (answer.ok && [root, answer.path].includes(project.peek()!)) {
    openProject(answer.path)
    go('settings')
  }
  // The move is done and followed by now. The answer still turns into a refusal, as that is how
  // the page tells of what was left behind.
  if (answer.ok && answer.leftover) {
    // As where a program there still holds a file open. Somebody may go on working in it.
    const error = `the project is in its new folder. ${answer.leftover} could not be deleted: what you change there is in no save`
    return { ok: false, error }
  }
  return answer
})
