import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isFolder } from '../base/files-and-folders.ts'
import { replaceOrOverwrite } from '../base/replace-file.ts'
import { formatTimestampForFilename } from '../base/times.ts'
import type { Person } from '../channels/person.ts'
import { managedRoot } from '../vault/projects/new-project-folder.ts'
import { type ThrowingDeed, throwingDeed } from './ask-before-changing.ts'
import { freePath, writeNewFile } from './change-files.ts'

type Saved = { savedPath: string | null }

/** Where the person says. */
export async function saveImageAs(person: Person, image: unknown, name: unknown, pictures: string): Promise<Saved> {
  const { bytes, fileName } = imageOf('image:save-as', image, name)
  const [savedPath = null] = await person.choose(
    {
      what: 'save',
      title: 'Save image',
      start: join(pictures, fileName),
      filters: [
        { name: 'PNG', endings: ['png'] },
        { name: 'JPEG', endings: ['jpg', 'jpeg'] },
        { name: 'WebP', endings: ['webp'] },
      ],
    },
    'main',
  )
  if (savedPath) replaceOrOverwrite(savedPath, bytes)
  return { savedPath }
}

/** Into a folder that the page names. */
export function saveImageToFolder(image: unknown, folder: string, name: unknown): ThrowingDeed<Saved> {
  const { bytes, fileName } = imageOf('image:save-to-folder', image, name)
  if (!folder || !isFolder(folder)) {
    throw new Error(`[image:save-to-folder] folder no longer exists: ${folder}`)
  }
  return throwingDeed([{ op: 'write', path: freePath(folder, fileName) }], async () => ({
    savedPath: await writeNewFile(folder, fileName, bytes),
  }))
}

/** Among the person's quick saves, without a question. */
export async function saveImageQuick(image: unknown, name: unknown): Promise<Saved> {
  const { bytes, fileName } = imageOf('image:save-quick', image, name)
  const folder = join(managedRoot(), 'quick-saves')
  await mkdir(folder, { recursive: true })
  return { savedPath: await writeNewFile(folder, fileName, bytes) }
}

function imageOf(channel: string, image: unknown, name: unknown): { bytes: Buffer; fileName: string } {
  const [, type, data] = /^data:image\/(png|jpeg|jpg|webp);base64,(.+)$/s.exec(String(image)) ?? []
  if (!type || !data) throw new Error(`[${channel}] expected a base64 data URL: got something else`)
  const given = typeof name === 'string' ? name.split(/[\\/]/).at(-1)! : ''
  const usual = `Capture_${formatTimestampForFilename(Date.now())}.${type === 'jpg' ? 'jpeg' : type}`
  return { bytes: Buffer.from(data, 'base64'), fileName: ['', '.', '..'].includes(given) ? usual : given }
}
