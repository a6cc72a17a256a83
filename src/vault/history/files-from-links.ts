import { join } from 'node:path'
import { statAt } from '../../base/files-and-folders.ts'
import { inSteps } from '../../base/pause.ts'
import { filesByFolder } from '../never-share/local-walk.ts'
import { keepUnshared } from '../never-share/still-unshared.ts'
import { filledFolders } from '../projects/project-links.ts'
import { isObeyed, noteObeyedFiles } from './files-programs-obey.ts'
import { unsavedHere } from './project-status.ts'

/** The folders that other projects fill, and how what programs obey in them looks. */
type FromLinks = { folders: string[]; obeyed: Map<string, string> }

export async function filesFromLinks(root: string): Promise<FromLinks> {
  const folders = await filledFolders(root)
  const obeyed = new Map<string, string>()
  const note = (paths: string[]) => {
    for (const path of paths.filter(isObeyed)) {
      const { size, mtimeMs } = statAt(join(root, path)) ?? {}
      obeyed.set(path, `${size} ${mtimeMs}`)
    }
  }
  for (const folder of folders)
    await inSteps(
      filesByFolder(root, folder, () => false),
      note,
    )
  return { folders, obeyed }
}

/** After a run that may have brought, changed or ended links; without a new save none can have come. */
export async function afterLinksMoved(root: string, before: FromLinks, isSameSave: boolean): Promise<void> {
  if (isSameSave && before.folders.length === 0) return
  const now = await filesFromLinks(root)
  noteObeyedFiles(
    root,
    [...now.obeyed].flatMap(([path, look]) => (before.obeyed.get(path) === look ? [] : path)),
  )
  const ended = before.folders.filter(folder => !now.folders.includes(folder))
  if (ended.length > 0) await keepWhatIsLeft(root, ended)
}

/**
 * What its person wrote into the folder of another project stays out of saves until they share it. It may be open to fewer
 * people than this project is, and the next save would take it.
 */
async function keepWhatIsLeft(root: string, ended: readonly string[]): Promise<void> {
  const left = (await unsavedHere(root))?.filter(
    ({ change, rel }) => change === 'A' && ended.some(folder => rel.startsWith(`${folder}/`)),
  )
  keepUnshared(root, left?.map(({ rel }) => rel) ?? ended.map(folder => `${folder}/`))
}
