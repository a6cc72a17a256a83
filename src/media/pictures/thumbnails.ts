import { stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { addressBytes } from '../../base/data-address.ts'
import type { Shell } from '../../desktop/desktop.ts'
import { imageOp } from './decoder-queue.ts'
import { ensureMicro } from './micro-previews.ts'
import { keepPicture, keptOrMade, keptPicture } from './thumb-cache.ts'

const THUMBNAIL_IMAGE_EXTS = '.png .jpg .jpeg .webp .gif .bmp .tif .tiff .avif .svg'.split(' ')
const ANIMATED = ['.gif', '.webp']
const LARGEST_FILE = 80 * 2 ** 20

/** A small picture of a picture file, as a data address. */
export async function stillThumbnail(path: string, size: number): Promise<string | null> {
  const mtimeMs = await changeOfPicture(path, THUMBNAIL_IMAGE_EXTS)
  if (mtimeMs === undefined) return null
  const what = { kind: 'img', path, mtimeMs, size }
  const address = await keptOrMade(what, () => imageOp('thumb', { file: path, size }, { file: path, mtimeMs }))
  if (address) void ensureMicro(path, mtimeMs, address)
  return address
}

/** The same of a film of pictures, which moves. */
export async function animatedThumbnail(path: string, size: number): Promise<string | null> {
  const mtimeMs = await changeOfPicture(path, ANIMATED)
  if (mtimeMs === undefined) return null
  const what = { kind: 'anim', path, mtimeMs, size }
  return keptOrMade(what, () => imageOp('anim', { file: path, size }, { file: path, mtimeMs }))
}

/** The operating system's own picture of any file. */
export async function shellThumbnail(
  path: string,
  size: number,
  shell: Pick<Shell, 'thumbnail'>,
): Promise<string | null> {
  const found = await regularFile(path)
  if (!found?.size) return null
  return keptOrMade({ kind: 'shell', path, mtimeMs: found.mtimeMs, size }, async () => {
    const picture = await shell.thumbnail(path, Math.max(2 * size, 256)).catch(() => undefined)
    if (!picture || picture.empty) return null
    return imageOp('png-resize', { png: picture.png(), outSize: 2 * size }, { file: path })
  })
}

/** A picture that the page itself made of a file and gave us to keep. Only the page makes these. */
export async function renderedThumbnail(path: string, size: number, variant: string): Promise<string | null> {
  const found = await regularFile(path)
  return found ? keptPicture({ kind: `rendered-${variant}`, path, mtimeMs: found.mtimeMs, size }) : null
}

/** Answers whether the picture is kept now. */
export async function keepRendered(path: string, size: number, variant: string, address: string): Promise<boolean> {
  const found = await regularFile(path)
  if (!found) return false
  const what = { kind: `rendered-${variant}`, path, mtimeMs: found.mtimeMs, size }
  return keepPicture(what, addressBytes(address)).then(
    () => true,
    () => false,
  )
}

async function changeOfPicture(path: string, endings: string[]): Promise<number | undefined> {
  if (!endings.includes(extname(path).toLowerCase())) return undefined
  const found = await regularFile(path)
  return found && found.size > 0 && found.size <= LARGEST_FILE ? found.mtimeMs : undefined
}

async function regularFile(path: string) {
  const found = await stat(path).catch(() => undefined)
  return found?.isFile() ? found : undefined
}
