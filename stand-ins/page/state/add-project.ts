import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { action } from './button-action.ts'
import { getFiles } from './get-and-send.ts'
import { tell } from './just-done.ts'
import { openProject } from './open-project.ts'
import { go, isAtProjects, place, project, screen } from './place.ts'
import { projects, refreshProjects, take } from './projects.ts'

/** The folder that is being added. */
export const adding = signal<string | undefined>()

/** Keeps the history of folders, and shows them; without any, lets the person choose one. */
export const addFolder = action(async (folders?: string[]) => {
  if (folders?.length === 0) return { ok: false, error: 'a project is a folder: drop the one that holds the file' }
  const from = place.peek()
  const known = new Set(projects.peek()?.projects.map(({ path }) => path))
  let refused: { ok: false; error: string } | undefined
  for (const folder of folders ?? [undefined]) {
    adding.value = folder
    const answer = folder && known.has(folder) ? undefined : await velloran.vaultAddFolder(folder)
    if (answer?.ok === false) refused ??= answer
  }
  await refreshProjects()
  const wanted = projects.peek()?.projects.filter(({ path }) => !known.has(path) || folders?.includes(path)) ?? []
  if (wanted.length === 1 && !refused) {
    const { path, copyLabel } = wanted[0]!
    await openCopy({ path }, from)
    // Whoever copied a folder to begin something else with it would send that to everybody on the first one.
    if (copyLabel && !known.has(path) && path === project.peek()) {
      tell(
        'This folder is a copy, and shares its saves with the first one. “Name and place” in its settings can end that.',
      )
    }
  } else if (wanted.length > 0) go('projects')
  return refused
})

/** Folders that are dropped where projects are listed become some. Elsewhere the mouse shows that nothing takes them. */
export function hearDrops(): void {
  addEventListener('dragover', event => {
    event.preventDefault()
    if (event.dataTransfer && !isAtProjects.value) event.dataTransfer.dropEffect = 'none'
  })
  addEventListener('drop', event => {
    event.preventDefault()
    const dropped = [...(event.dataTransfer?.items ?? [])].filter(({ kind }) => kind === 'file')
    if (dropped.length === 0 || !isAtProjects.value) return
    const folders = dropped.filter(one => one.webkitGetAsEntry()?.isDirectory)
    void addFolder(folders.map(one => velloran.vaultPathForFile(one.getAsFile()!)))
  })
}

/** Gets a project that is only in the cloud. */
export const getCopy = action(async (name: string) => {
  const from = place.peek()
  const { installed, ...state } = await velloran.vaultInstallFromVault(name)
  take(state)
  if (!installed.ok) return installed
  await openCopy(installed, from)
  if (place.peek()?.screen === 'changes' && project.peek() === installed.path)
    tell(`Your copy is in ${installed.path}.`)
  return installed
})

/** Gets the open project from the cloud once more, into a folder that the person chooses. */
export const getNewCopy = action(async () => {
  const [from, lost] = [place.peek(), project.peek()!]
  const answer = await velloran.vaultAnotherCopy(lost, {})
  if (!answer.ok) return answer
  await refreshProjects()
  await openCopy(answer, from)
  // Its history was gone, and not the files.
  if (answer.path !== lost && (await velloran.statFile(lost)))
    tell(`The new copy is in ${answer.path}. What was not sent is still in ${lost}.`)
  return answer
})

/** Shows a copy that was just made, unless the person went on elsewhere meanwhile. It may have come without files. */
export async function openCopy({ path, accessOnly }: { path: string; accessOnly?: true }, from: typeof place.value) {
  const isWaiting = place.peek() === from || /start|projects/.test(screen.peek()!)
  if (isWaiting) openProject(path)
  // The list of projects may have led there first, and the person has gone on from there.
  else if (project.peek() !== path) {
    const { name = path } = projects.peek()?.projects.find(one => one.path === path) ?? {}
    return tell(`${name} is here now.`)
  }
  if (accessOnly) await getFiles()
}
