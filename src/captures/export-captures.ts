import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { localSecond } from '../base/local-time.ts'
import { pause } from '../base/pause.ts'
import { safeSegment } from '../base/safe-segment.ts'
import { getBlob } from './blob-files.ts'
import { type Capture, everyCapture } from './captures.ts'

/** `exported` counts images, `colors` captures that are a colour alone. */
export type Exported = { exported: number; colors: number; failed: number }
/** In a backup, images lie beside the list: `image` and `thumbnail` are names of files. */
export type KeptCapture = Omit<Capture, 'id' | 'thumbnail' | 'blobPath'> & { image?: string; thumbnail?: string }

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

export function exportFolderName(at: number): string {
  return `Velloran captures ${timeIn(at)}`
}

/** Writes all captures into a folder, as pictures that any program shows, and a list from which they can be taken back. */
export async function exportCaptureBackup(folder: string): Promise<Exported> {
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
