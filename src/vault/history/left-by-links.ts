import { keepUnshared } from '../never-share/still-unshared.ts'
import { filledFolders } from '../projects/project-links.ts'
import { unsavedHere } from './project-status.ts'

/**
 * After a run that may end links: what its person wrote into the folder of another project stays out of saves until they
 * share it. It may be open to fewer people than this project is, and the next save would take it.
 */
export async function keepLeftByLinks(root: string, filled: readonly string[]): Promise<void> {
  if (filled.length === 0) return
  const now = await filledFolders(root)
  const ended = filled.filter(folder => !now.includes(folder))
  if (ended.length === 0) return
  const left = (await unsavedHere(root))?.filter(
    ({ change, rel }) => change === 'A' && ended.some(folder => rel.startsWith(`${folder}/`)),
  )
  keepUnshared(root, left?.map(({ rel }) => rel) ?? ended.map(folder => `${folder}/`))
}
