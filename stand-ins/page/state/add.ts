import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { action } from './action.ts'
import { getFiles } from './holdings.ts'
import { openProject } from './open-project.ts'
import { projects, refreshProjects } from './projects.ts'

/** The folder that is being added. */
export const adding = signal<string | undefined>()

/** Keeps the history of a folder; without one, lets the person choose it. */
export const addFolder = action(async (folder?: string) => {
  const known = new Set(projects.peek()?.projects.map(({ path }) => path))
  adding.value = folder
  const answer = await velloran.vaultAddFolder(folder)
  if (!answer.ok) return answer
  await refreshProjects()
  const added = projects.peek()?.projects.find(({ path }) => !known.has(path))
  if (added) openProject(added.path)
  return answer
})

/** What lies behind a link, before it is taken. */
export const preview = signal<{ link: string; name: string; files: number; bytes: number } | undefined>()

export const lookAtLink = action(async (link: string) => {
  preview.value = undefined
  takeLink.forget()
  const answer = await velloran.vaultPreviewLink(link.trim())
  if (!answer.ok) return takeLink(link)
  preview.value = { link, name: answer.name, files: answer.leaves.length, bytes: answer.bytes }
  return answer
})

export const takeLink = action(async (link: string) => {
  const answer = await velloran.vaultAddFromLink(link.trim(), undefined)
  if (!answer.ok) return answer
  preview.value = undefined
  await refreshProjects()
  await openCopy(answer)
  return answer
})

/** Shows a copy that was just made. It came without files. */
export async function openCopy({ path, accessOnly }: { path: string; accessOnly?: true }): Promise<void> {
  openProject(path)
  if (accessOnly) await getFiles()
}
