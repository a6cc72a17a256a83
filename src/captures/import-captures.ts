/*
 * Brings captures into the library, either from an exported manifest with its images beside it or
 * from loose picture files. Both ways run through each, which takes one item at a time and counts
 * the outcomes, and through store, which saves the image and then the row. A backup keeps its
 * uuids, while loose files get new ones.
 */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { getCaptureByUuid, insertCapture } from './captures.ts'
import type { KeptCapture } from './export-captures.ts'
import type { CaptureCaps } from './size-limit.ts'
import { storeImage } from './size-limit.ts'

/** `error` tells why the first of those that failed did. */
type Imported = { imported: number; failed: number; alreadyThere: number; error?: string }
/** What the picture decoder finds in a file; null when that is no picture. */
export type LookAtPicture = (
  file: string,
) => Promise<{ width: number; height: number; thumbnail: Uint8Array | null } | null>

/** Takes back what was exported; captures that are still there stay as they are. */
export async function importCaptureBackup(manifest: string, caps: CaptureCaps): Promise<Imported> {
  const folder = dirname(manifest)
  const { v, captures } = JSON.parse(await readFile(manifest, 'utf8')) as { v?: number; captures?: KeptCapture[] }
  if (v !== 1 || !Array.isArray(captures)) throw new Error(`${manifest} lists no captures`)
  // Whoever wrote the list says nothing about other folders.
  const read = async (below: string, name: string | undefined) =>
    name === undefined ? null : readFile(join(folder, below, basename(name)))
  return each(captures, async ({ uuid, image, thumbnail, ...fields }) => {
    // Looked up before any file is read, so a second import of the same backup counts captures
    // that are still present as alreadyThere and leaves their images alone.
    if (getCaptureByUuid(uuid)) return 'alreadyThere'
    const bytes = await read('', image)
    const small = await read('thumbnails', thumbnail)
    await store(uuid, bytes, { ...fields, thumbnail: small }, caps)
    return 'imported'
  })
}

export async function importImageFiles(files: string[], caps: CaptureCaps, look: LookAtPicture): Promise<Imported> {
  return each(files, async file => {
    const seen = await look(file)
    if (!seen) throw new Error(`${basename(file)} is no picture that can be read`)
    await store(randomUUID(), await readFile(file), { type: 'extract', label: basename(file), ...seen }, caps)
    return 'imported'
  })
}

async function store(
  uuid: string,
  image: Uint8Array | null,
  fields: Parameters<typeof insertCapture>[1],
  caps: CaptureCaps,
): Promise<void> {
  // The image goes first: when storeImage refuses it, no row is made that would name a missing
  // file. A capture without an image, such as a colour, gets a null blobPath.
  if (image) await storeImage(uuid, image, caps)
  insertCapture(uuid, { ...fields, blobPath: image && `${uuid}.bin` })
}

async function each<Item>(
  items: Item[],
  take: (item: Item) => Promise<'imported' | 'alreadyThere'>,
): Promise<Imported> {
  const counts: Imported = { imported: 0, failed: 0, alreadyThere: 0 }
  for (const item of items) {
    try {
      // The word that take returns is the counter to raise. If the second of three files is no
      // picture, the loop still goes on and ends with imported 2, failed 1 and the message of that
      // one failure.
      counts[await take(item)]++
    } catch (error) {
      counts.failed++
      counts.error ??= (error as Error).message
    }
  }
  return counts
}
