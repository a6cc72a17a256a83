import { type Save, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import type { Group } from '../many-as-one-row.ts'
import { nameOf, onDisk } from '../paths.ts'
import { action } from './button-action.ts'
import { refreshChanges } from './changes.ts'
import { isAlone } from './file-versions.ts'
import { asideTold, tell } from './just-done.ts'
import { project } from './place.ts'
import { newest, refreshTime, toNow } from './time-line.ts'

/** Brings a file back as a save has it; `was` names that one: "in save 3". */
export const bringBack = action(async (path: string, save: string, was: string) => {
  const answer = await velloran.vaultRestoreFile(project.peek()!, path, save)
  if (answer.ok) await isBack(`${nameOf(path)} came back as it was ${was}. ${asideTold(answer)}`.trim())
  return answer
})

/** Brings the files of a folder back that were deleted since the last save. */
export const bringFolderBack = action(async ({ folder, files }: Group) => {
  const [root, save] = [project.peek()!, newest.peek()!.signature]
  // While some of it is left, they come one by one.
  const isGone = folder !== '' && !(await velloran.statFile(onDisk(root, folder)))
  for (const path of isGone ? [folder] : files.map(({ rel }) => rel)) {
    const answer = await velloran.vaultRestoreFile(root, path, save)
    if (!answer.ok) return answer
  }
  await isBack(`${count(files.length, 'file')} came back.`)
  return undefined
})

/** Brings the whole project back as a save has it. */
export const bringAllBack = action(async (save: Save) => {
  const root = project.peek()!
  // What is not saved yet would stay as it is, and be in no save.
  const words = `Before save ${save.version} came back`
  const { saved } = await velloran.vaultSaveNow(root, words, { all: true, yes: true })
  if (!saved.ok) return saved
  const answer = await velloran.vaultRestoreAsSave(root, save.signature)
  if (answer.ok) await isBack(`Everything came back as it was in save ${save.version}.`)
  return answer
})

async function isBack(text: string): Promise<void> {
  tell(text)
  isAlone.value = false
  toNow()
  await Promise.all([refreshChanges(), refreshTime()])
}
