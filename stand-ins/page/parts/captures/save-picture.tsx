/*
 * Gives a picture three ways out: the clipboard, a place outside the projects, or a folder of a
 * project. `SavePicture` works out the file name and the destination and hands both to the two
 * actions below it. The destination lives in the shared `target` signal: the menu in `Where`
 * writes it, and `SavePicture` reads it and passes it back down as `to`. `putThere` then leads to
 * the folder that took the file, while `saveElsewhere` only remembers which picture it saved.
 */
import { signal } from '@preact/signals'
import { useEffect, useRef, useState } from 'preact/hooks'
import { velloran } from '../../bridge.ts'
import { dayInName } from '../../dates.ts'
import { insideOf, nameOf, onDisk } from '../../paths.ts'
import { useAnswer } from '../../state/answer.ts'
import { action } from '../../state/button-action.ts'
import { entriesOf } from '../../state/folder-entries.ts'
import { openProject } from '../../state/open-project.ts'
import { go, project } from '../../state/place.ts'
import { projects } from '../../state/projects.ts'
import { target } from '../../state/screen-picture.ts'
import { Icon } from '../icon.tsx'
import { Menu } from '../menu.tsx'
import { Refusal } from '../refusal.tsx'

/** Makes a picture a file of a project, or something else. */
export function SavePicture({ picture, time }: { picture: string; time: number }) {
  const [name, setName] = useState(`Screen ${dayInName(time)}`)
  const [isCopied, setCopied] = useState(false)
  const main = useRef<HTMLButtonElement>(null)
  // The button exists only when there is a project, hence the `?.`. With the focus on it, Enter
  // puts the picture there at once.
  useEffect(() => main.current?.focus(), [])
  const all = projects.value?.projects ?? []
  // A folder chosen in the menu wins. Until then it is the top folder of the first project, and
  // with no project `to` is undefined and the right half of the form is left out.
  const to = target.value ?? (all[0] && { project: all[0].path, folder: '' })
  const plain = name.trim().replace(/\.(png|jpe?g|webp)$/i, '')
  // The ending follows the picture’s own type, whatever was typed: “Plan.PNG” with
  // `data:image/png` becomes “Plan.png”, and a blank name becomes “Screen.png”. The `!` relies on
  // a slash followed by a word in `picture`.
  const fileName = `${plain || 'Screen'}.${/^data:image\/jpeg/.test(picture) ? 'jpg' : /\/(\w+)/.exec(picture)![1]}`
  const copy = async () => {
    await velloran.clipboardWriteImage(picture)
    setCopied(true)
  }
  return (
    <>
      <Refusal of={putThere} />
      <Refusal of={saveElsewhere} />
      <form
        class="row foot"
        onSubmit={event => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          if (to) void putThere(picture, fileName, to)
        }}
      >
        <button type="button" onClick={copy}>
          {isCopied ? 'Copied' : 'Copy'}
        </button>
        <button type="button" onClick={() => saveElsewhere(picture, fileName)}>
          {elsewhere.value === picture ? 'Saved' : 'Save elsewhere…'}
        </button>
        <span class="grow" />
        {to && (
          <>
            <input type="text" aria-label="Name" value={name} onInput={event => setName(event.currentTarget.value)} />
            <Where to={to} />
            <button type="submit" class="main" disabled={putThere.busy.value} ref={main}>
              Put it there
            </button>
          </>
        )}
      </form>
    </>
  )
}

type Target = { project: string; folder: string }

/** The picture that was last saved outside the projects. */
const elsewhere = signal('')

const saveElsewhere = action(async (picture: string, name: string) => {
  const { savedPath } = await velloran.saveImageAs(picture, name)
  // No path means nothing was saved, so the mark stays as it was. Holding the picture itself lets
  // another one show “Save elsewhere…” again.
  if (savedPath) elsewhere.value = picture
})

/** Shows it where it lies then. */
const putThere = action(async (picture: string, name: string, to: Target) => {
  const { savedPath } = await velloran.saveImageToFolder(picture, onDisk(to.project, to.folder), name)
  // The project has to be opened before `go`, because the folder and file given there are relative
  // to it.
  if (to.project !== project.peek()) openProject(to.project)
  go('files', { folder: to.folder, ...(savedPath && { file: insideOf(to.project, savedPath)! }) })
})

/** The folder that it goes to: those of the project and in this one, and other projects. */
function Where({ to }: { to: Target }) {
  // Until the answer comes the list is empty, and the menu offers just the top folder and the
  // present one.
  const { answer = [] } = useAnswer(
    () => Promise.all(['', to.folder].map(folder => entriesOf(to.project, folder))),
    [to.project, to.folder],
  )
  const all = projects.value?.projects ?? []
  const name = all.find(({ path }) => path === to.project)?.name ?? nameOf(to.project)
  // “a/b” in a project called Site reads “Site, a, b”. The filter drops the empty part that
  // splitting '' gives, so the top folder is just “Site”.
  const called = (folder: string) => [name, ...folder.split('/').filter(Boolean)].join(', ')
  const inside = answer.flatMap(({ entries }) => entries).filter(({ isDir, isFar }) => isDir && !isFar)
  // The set drops doubles, as when the present folder is the top one and both requests bring the
  // same entries. Sorting puts '' first.
  const folders = [...new Set(['', to.folder, ...inside.map(entry => entry.inside)])].sort()
  return (
    <Menu
      class="where"
      label={`Folder: ${called(to.folder)}`}
      items={() => [
        ...folders.map(folder => ({
          label: called(folder),
          chosen: folder === to.folder,
          act: () => void (target.value = { project: to.project, folder }),
        })),
        'rule',
        ...all
          .filter(({ path }) => path !== to.project)
          .map(({ path, name: label }) => ({ label, act: () => void (target.value = { project: path, folder: '' }) })),
      ]}
    >
      <span class="cut">{called(to.folder)}</span>
      <Icon name="down" />
    </Menu>
  )
}
