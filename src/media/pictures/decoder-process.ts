// The picture decoder: a process of its own, since a broken picture can end whoever reads it.

import { readFile } from 'node:fs/promises'
import sharp, { type Sharp, type SharpOptions } from 'sharp'
import { oneAfterAnother } from '../../base/one-after-another.ts'
import { messageOf } from '../../base/texts.ts'
import { Picture } from '../../desktop/picture.ts'

const MICRO_EDGE = 32
/** How many pixels an animated thumbnail may decode: what a long film has beyond that is left out. */
const ANIM_PIXEL_BUDGET = 200_000_000
/**
 * Progressive pictures are held whole, at up to six bytes a pixel, before their first line can be had; a small file can
 * claim to be a huge one. Above the second number, only one is made at a time.
 */
const HELD_MOST = 64_000_000
const HELD_TOGETHER = 10_000_000
/** Whoever asked has given up by then; a picture that takes for ever would keep its thread for ever. */
const GIVE_UP = { seconds: 60 }
/** Photographs of a broken card or a running download are shown as far as they go. */
const LENIENT: SharpOptions = { failOn: 'none' }

export type PictureWork = typeof work
type Job = {
  [Op in keyof PictureWork]: { id: number; op: Op; a: Parameters<PictureWork[Op]>[0] }
}[keyof PictureWork]
export type FromDecoder =
  { ready: true } | { id: number; ok: true; r: unknown } | { id: number; ok: false; err: string }

const work = {
  async meta({ file }: { file: string }): Promise<{ width: number; height: number; orientation?: number }> {
    const { width, height, orientation } = await (await opened(file)).metadata()
    return { width, height, orientation }
  },

  micro: ({ src }: { src: Uint8Array }) => webp(within(sharp(src), MICRO_EDGE), 50),

  async thumb({ file, size }: { file: string; size: number }) {
    const picture = await opened(file, size)
    const { isProgressive, width, height } = await picture.metadata()
    const held = isProgressive ? width * height : 0
    if (held > HELD_MOST) throw new Error('too large for a picture that has to be held whole')
    const make = () => webp(within(picture.autoOrient(), size), 80)
    return held > HELD_TOGETHER ? alone(make) : make()
  },

  async anim({ file, size }: { file: string; size: number }) {
    const { width, height, pages = 1 } = await sharp(file, LENIENT).metadata()
    const affordable = Math.max(1, Math.floor(ANIM_PIXEL_BUDGET / (width * height)))
    return webp(within(sharp(file, { ...LENIENT, pages: Math.min(pages, affordable) }), size), 70)
  },

  'png-resize': ({ png, outSize }: { png: Uint8Array; outSize: number }) => webp(within(sharp(png), outSize), 80),
  'png-webp': ({ png, quality }: { png: Uint8Array; quality: number }) => webp(sharp(png), quality),
}

const alone = oneAfterAnother()

/** `size` is what a drawing is wanted at: it has no size of its own worth keeping. */
async function opened(file: string, size?: number): Promise<Sharp> {
  if (/\.bmp$/i.test(file)) return bitmap(file)
  if (!size || !/\.svg$/i.test(file)) return sharp(file, LENIENT)
  // By its name, it would share its pixels with others who ask for it: of one that can't be drawn, they would get an empty picture.
  const drawing = await readFile(file)
  const { width, height, density = 72 } = await sharp(drawing).metadata()
  return sharp(drawing, { density: Math.min(10_000, Math.max(1, (density * size) / Math.max(width, height))) })
}

async function bitmap(file: string): Promise<Sharp> {
  const picture = Picture.read(await readFile(file))
  if (!picture) throw new Error('this is no bitmap')
  return sharp(picture.rgba, { raw: { width: picture.width, height: picture.height, channels: 4 } })
}

const within = (picture: Sharp, side: number): Sharp =>
  picture.resize({ width: side, height: side, fit: 'inside', withoutEnlargement: true })

const webp = (picture: Sharp, quality: number): Promise<Uint8Array> =>
  picture.webp({ quality, effort: 2 }).timeout(GIVE_UP).toBuffer()

async function answer({ id, op, a }: Job): Promise<FromDecoder> {
  try {
    return { id, ok: true, r: await work[op](a as never) }
  } catch (error) {
    return { id, ok: false, err: messageOf(error) }
  }
}

process.title = 'Velloran picture decoder'
sharp.cache({ memory: 64, files: 0, items: 200 })
const tell = (message: FromDecoder) => process.send?.(message, undefined, undefined, () => {})
process.on('message', (job: Job) => void answer(job).then(tell))
tell({ ready: true })
