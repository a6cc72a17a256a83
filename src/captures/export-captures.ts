import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { safeSegment } from '../base/file-names.ts'
import { pause } from '../base/pause.ts'
import { removeWhole } from '../base/remove-whole.ts'
import { localSecond } from '../base/times.ts'
import type { Shell } from '../desktop/desktop.ts'
import { getBlob } from './blob-files.ts'
import { type Capture, everyCapture } from './captures.ts'

const THUMBNAILS = 'thumbnails'
const ENDINGS: [head: RegExp, ending: string][] = [
  [/^\x89PNG/, 'png'],
  [/^\xff\xd8/, 'jpg'],
  [/^RIFF....WEBP/s, 'webp'],
  [/^GIF8/, 'gif'],
  [/^BM/, 'bmp'],
  [/^....ftypavi/s, 'avif'],
  [/^(II\*\0|MM\0\*)/, 'tif'],
]

/** `exported` counts images, `colors` captures that are a colour alone. */
type Exported = { exported: number; colors: number; failed: number }
/** In a backup, images lie beside the list: `image` and `thumbnail` are names of files. */
export type KeptCapture = Omit<Capture, 'id' | 'thumbnail' | 'blobPath'> & { image?: string; thumbnail?: string }

/** Exports all captures into a new folder, and shows it. Without any there is no folder either. */
export async function exportToDownloads(shell: Shell, downloads: string): Promise<Exported & { folder: string }> {
  const folder = await newFolder(downloads, exportFolderName(Date.now()))
  let counts: Exported | undefined
  try {
    counts = await exportCaptureBackup(folder)
  } finally {
    // What is only half there would be taken for a backup.
    if (!counts || counts.exported + counts.colors === 0) await removeWhole(folder).catch(() => {})
    else await shell.openPath(folder).catch(() => {})
  }
  return { ...counts, folder }
}

/** One that nobody has put anything into. */
async function newFolder(parent: string, name: string, number = 1): Promise<string> {
  const folder = join(parent, number === 1 ? name : `${name} (${number})`)
  await mkdir(parent, { recursive: true })
  try {
    await mkdir(folder)
    return folder
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    return newFolder(parent, name, number + 1)
  }
}

function exportFolderName(at: number): string {
  return `Velloran captures ${timeIn(at)}`
}

/** Writes all captures into a folder, as pictures that any program shows, and a list from which they can be taken back. */
async function exportCaptureBackup(folder: string): Promise<Exported> {
  const counts: Exported = { exported: 0, colors: 0, failed: 0 }
  const lines: string[] = []
  await mkdir(join(folder, THUMBNAILS), { recursive: true })
  for (const capture of everyCapture()) {
    await pause()
    const { id, blobPath, thumbnail, ...fields } = capture
    const name = safeSegment(`${timeIn(capture.createdAt)} ${capture.type} ${id}`)
    const kept: KeptCapture = fields
    const image = blobPath ? readable(capture.uuid) : null
    if (image) kept.image = await write(folder, name, image)
    if (thumbnail) kept.thumbnail = await write(join(folder, THUMBNAILS), name, thumbnail)
    if (image) counts.exported++
    else if (blobPath) counts.failed++
    else counts.colors++
    lines.push(JSON.stringify(kept))
  }
  await writeFile(join(folder, 'manifest.json'), `{"v":1,"captures":[\n${lines.join(',\n')}\n]}\n`)
  return counts
}

/** One damaged image keeps none of the others from being exported. */
function readable(uuid: string): Buffer | null {
  try {
    return getBlob(uuid)
  } catch {
    return null
  }
}

async function write(folder: string, name: string, bytes: Uint8Array): Promise<string> {
  const head = Buffer.from(bytes.subarray(0, 12)).toString('latin1')
  const file = `${name}.${ENDINGS.find(([start]) => start.test(head))?.[1] ?? 'img'}`
  await writeFile(join(folder, file), bytes)
  return file
}

/** The local time, as names of files can have it. */
function timeIn(at: number): string {
  return localSecond(at).replaceAll(':', '.')
}
