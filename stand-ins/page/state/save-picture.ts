import { signal } from '@preact/signals'
import { formatTimestampForFilename } from '../../../src/base/times.ts'
import { velloran } from '../bridge.ts'
import { insideOf, onDisk } from '../paths.ts'
import { action } from './button-action.ts'
import { openProject } from './open-project.ts'
import { go, project } from './place.ts'
import type { Target } from './screen-picture.ts'

/** "Capture_2027-01-02_15-51-00", which the application, too, calls a picture without a name. */
export const usualName = (time: number): string => `Capture_${formatTimestampForFilename(time)}`

/** The name that somebody typed, with the ending that fits the picture. */
export function fileNameOf(picture: string, typed: string, time: number): string {
  // Of "Sea 3/4", only the 4 would be left, and Windows puts what follows a colon where nobody finds it.
  const plain = typed.replace(/[<>:"/\\|?*]/g, '-').trim()
  const name = plain.replace(/\.(png|jpe?g|webp)$/i, '') || usualName(time)
  const kind = /\/(\w+)/.exec(picture)![1]!
  return `${name}.${kind === 'jpeg' ? 'jpg' : kind}`
}

/** The pictures that were last copied, and saved outside the projects. */
export const copied = signal('')
export const elsewhere = signal('')

export const copyPicture = action(async (picture: string) => {
  await velloran.clipboardWriteImage(picture)
  copied.value = picture
})

export const saveElsewhere = action(async (picture: string, name: string) => {
  const { savedPath } = await velloran.saveImageAs(picture, name)
  if (savedPath) elsewhere.value = picture
})

/** Shows it where it lies then. */
export const putThere = action(async (picture: string, name: string, to: Target) => {
  const { savedPath } = await velloran.saveImageToFolder(picture, onDisk(to.project, to.folder), name)
  if (to.project !== project.peek()) openProject(to.project)
  go('files', { folder: to.folder, ...(savedPath && { file: insideOf(to.project, savedPath)! }) })
})
