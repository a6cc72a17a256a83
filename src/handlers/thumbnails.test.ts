/*
 * Tests the thumbnail handlers with real picture files in a temporary folder and a fake operating
 * system shell. Calls pass through the channel's marks first, as those of a page do. The files
 * made at the start, the disk cache and the list of asked sides are shared, so the order of the
 * tests matters in places. Resets of the caches stand in for a restart of the application.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Transformer } from '@napi-rs/image'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { thumbnailsChannels } from '../channels/thumbnails.ts'
import { Picture } from '../desktop/picture.ts'
import { velloranPaths } from '../install/base-data-folder.ts'
import { resetForTests as endDecoder } from '../media/pictures/decoder-queue.ts'
import * as micros from '../media/pictures/micro-previews.ts'
import * as cache from '../media/pictures/thumb-cache.ts'
import { thumbCacheFolder } from '../media/pictures/thumb-cache.ts'
import { thumbnailsHandlers } from './thumbnails.ts'

const folder = tempFolder()
// Has to be set before velloranPaths() is called. Imports have already run at this point, since
// they are hoisted.
process.env.XDG_DATA_HOME = join(folder, 'data')
velloranPaths()
afterAll(() => endDecoder())

/**
 * Four bytes a pixel, so 480,000 bytes, filled by repeating one opaque red pixel.
 */
const red = new Picture(400, 300, Buffer.alloc(400 * 300 * 4, Buffer.from([255, 0, 0, 255])))
/**
 * Notes the sides that the handlers ask of the fake shell.
 */
const askedSides: number[] = []
const handlers = thumbnailsHandlers({
  shell: {
    thumbnail: async (_path: string, side: number) => {
      askedSides.push(side)
      return red.resize(side)
    },
    icon: async () => red.resize(48),
  } as never,
})

/** As a page calls it: the arguments pass the channel's marks. */
function ask(name: keyof typeof handlers, ...sent: unknown[]): Promise<string> {
  // The marks decide how many arguments arrive: one that was not sent reaches its mark as
  // undefined, and one too many is dropped.
  const marks = thumbnailsChannels[name].marks as readonly ((sent: unknown) => unknown)[]
  return (handlers[name] as (...taken: unknown[]) => Promise<never>)(...marks.map((mark, at) => mark(sent[at])))
}
/**
 * Takes the part behind the comma of a data address. With animated set, the metadata also counts
 * the frames as pages.
 */
const seen = (address: string) => sharp(Buffer.from(address.split(',')[1]!, 'base64'), { animated: true }).metadata()
const at = (name: string) => join(folder, name)

beforeAll(async () => {
  const picture = sharp(red.rgba, { raw: { width: 400, height: 300, channels: 4 } })
  const formats = {
    png: 'png',
    jpg: 'jpeg',
    jpeg: 'jpeg',
    webp: 'webp',
    gif: 'gif',
    tif: 'tiff',
    tiff: 'tiff',
    avif: 'avif',
  }
  // Endings and formats differ: jpg and jpeg are both written as 'jpeg', tif and tiff as 'tiff'.
  for (const [ending, format] of Object.entries(formats)) {
    writeFileSync(
      at(`red.${ending}`),
      await picture
        .clone()
        .toFormat(format as 'png')
        .toBuffer(),
    )
  }
  // Written with another library, since sharp has no BMP output.
  writeFileSync(at('red.bmp'), await Transformer.fromRgbaPixels(red.rgba, 400, 300).bmp())
  writeFileSync(
    at('red.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30" fill="red"/></svg>',
  )
  // Orientation 6 means a quarter turn: the pixels are stored 400 by 300, but the picture is shown
  // 300 by 400.
  writeFileSync(at('turned.jpg'), await picture.clone().withMetadata({ orientation: 6 }).jpeg().toBuffer())
})

test.each('png jpg jpeg webp gif tif tiff avif bmp svg'.split(' '))('a .%s file has its thumbnail', async ending => {
  const address = await ask('getThumbnail', at(`red.${ending}`), 200)
  // 400 by 300 scaled to a width of 200 gives a height of 150.
  expect(await seen(address)).toMatchObject({ format: 'webp', width: 200, height: 150 })
  const { channels } = await sharp(Buffer.from(address.split(',')[1]!, 'base64')).stats()
  // Lossy formats shift the colour a little, so the means are held to limits and not to 255 and 0.
  expect(channels[0]!.mean).toBeGreaterThan(240)
  expect(channels[1]!.mean).toBeLessThan(15)
})

test('a small progressive file that claims to be a huge picture has none', async () => {
  const huge = await sharp(at('red.png')).jpeg({ progressive: true }).toBuffer()
  // Behind this mark stand its length, the bits of a colour, and then the height and the width.
  const frame = huge.indexOf(Buffer.from([0xff, 0xc2]))
  // Two bytes of mark, two of length and one for the bits put the height at 5 and the width at 7.
  // At 12,000 each, the small file claims 144 million pixels.
  for (const side of [5, 7]) huge.writeUInt16BE(12_000, frame + side)
  writeFileSync(at('huge.jpg'), huge)
  expect(await ask('getThumbnail', at('huge.jpg'), 200)).toBeNull()
})

// 0 is raised to 32, no size at all gives 192, and 5000 ends at the picture's own width of 400,
// since it is not enlarged.
test.each([
  [0, 32],
  [undefined, 192],
  [5000, 400],
])('a thumbnail asked for at %s is %i wide', async (asked, width) => {
  expect(await seen(await ask('getThumbnail', at('red.png'), asked))).toMatchObject({ width })
})

test('what is no picture has no thumbnail', async () => {
  writeFileSync(at('empty.png'), '')
  writeFileSync(at('broken.png'), 'no picture at all')
  // A folder whose name ends like a picture's; missing.png in the list below is never made.
  mkdirSync(at('folder.png'))
  for (const name of ['empty.png', 'broken.png', 'folder.png', 'missing.png']) {
    expect(await ask('getThumbnail', at(name))).toBeNull()
  }
})

test('a thumbnail is kept on disk for the next start, and made anew when its file changes', async () => {
  // A copy of its own, because this test changes the time of the file.
  const path = at('changing.png')
  writeFileSync(path, readFileSync(at('red.png')))
  const first = await ask('getThumbnail', path, 64)
  // Path, time of change and size are all part of the key, so these must be the values the handler
  // used.
  const kept = cache.diskCachePathFor({ kind: 'img', path, mtimeMs: statSync(path).mtimeMs, size: 64 })
  // The answer can come before the file is written, so the test waits for one that is not empty.
  await expect.poll(() => statSync(kept, { throwIfNoEntry: false })?.size).toBeGreaterThan(0)
  // Only what lies on disk can answer this, since no decoder would make it.
  writeFileSync(kept, 'kept')
  cache.resetForTests()
  expect(await ask('getThumbnail', path, 64)).toBe(`data:image/webp;base64,${btoa('kept')}`)
  // The new time gives another key. The 'kept' file is no longer found, and the unchanged pixels
  // yield the first thumbnail again.
  utimesSync(path, 5, 5)
  expect(await ask('getThumbnail', path, 64)).toBe(first)
})

test('a film of pictures moves in its thumbnail', async () => {
  const frame = (colour: string) => sharp({ create: { width: 100, height: 80, channels: 3, background: colour } }).png()
  const frames = await Promise.all(['red', 'green', 'blue'].map(colour => frame(colour).toBuffer()))
  writeFileSync(
    at('film.gif'),
    await sharp(frames, { join: { animated: true } })
      .gif({ delay: 100 })
      .toBuffer(),
  )
  // All three frames must survive the scaling; a picture with a single frame has no animated
  // thumbnail and gives null.
  expect(await seen(await ask('getAnimatedThumbnail', at('film.gif'), 50))).toMatchObject({ pages: 3, width: 50 })
  expect(await ask('getAnimatedThumbnail', at('red.png'), 50)).toBeNull()
})

test('any file has the picture and the icon that the operating system shows', async () => {
  writeFileSync(at('text.txt'), 'words')
  expect(await seen(await ask('getShellThumbnail', at('text.txt'), 100))).toMatchObject({ width: 200, height: 150 })
  // One entry only: the shell was asked once, for 256, though the page wanted 100. An earlier test
  // that reached the fake shell would break this.
  expect(askedSides).toEqual([256])
  expect(await seen(await ask('getFileIcon', at('text.txt')))).toMatchObject({ width: 48 })
})

test('pictures that the page drew are kept for it, and nothing else is', async () => {
  const path = at('text.txt')
  writeFileSync(path, 'words')
  // These bytes are no real picture, so the test also shows that they are kept without being
  // decoded.
  const picture = `data:image/webp;base64,${btoa('drawn')}`
  expect(await ask('putRenderedThumbnail', path, 300, 'page@2x', picture)).toBe(true)
  expect(await ask('getRenderedThumbnail', path, 300, 'page@2x')).toBe(picture)
  expect(await ask('getRenderedThumbnail', path, 300, 'other')).toBeNull()
  const better = `data:image/webp;base64,${btoa('drawn better')}`
  // A second picture under the same path, size and variant replaces the first.
  expect(await ask('putRenderedThumbnail', path, 300, 'page@2x', better)).toBe(true)
  expect(await ask('getRenderedThumbnail', path, 300, 'page@2x')).toBe(better)
  // Each row breaks one thing: size 0, size 4097, a variant with dots and a slash, one of 41
  // characters, and a PNG in place of WebP.
  for (const [size, variant, given] of [
    [0, 'page', picture],
    [4097, 'page', picture],
    [300, '../page', picture],
    [300, 'x'.repeat(41), picture],
    [300, 'page', picture.replace('webp', 'png')],
  ]) {
    expect(await ask('putRenderedThumbnail', path, size, variant, given)).toBe(false)
  }
})

test('a thumbnail leaves a tiny preview with the sides of the picture as it is shown', async () => {
  await ask('getThumbnail', at('turned.jpg'), 100)
  const preview = () => ask('getMicroThumbs', [at('turned.jpg'), at('missing.png')])
  // The preview is made beside the thumbnail and may come later, hence the poll. Its sides are
  // those after the turn, and a missing file keeps its place in the list as null.
  await expect.poll(preview).toEqual([{ w: 300, h: 400, d: expect.stringMatching(/^data:image\/webp/) }, null])
  // Refused because the file does not exist; the next one because 'text' is no picture address.
  expect(await ask('putMicroThumb', at('missing.png'), 'data:image/png;base64,', 4, 3)).toBe(false)
  expect(await ask('putMicroThumb', at('red.png'), 'text', 4, 3)).toBe(false)
})

test('previews are there at the next start, and their file does not grow for ever', async () => {
  const file = join(thumbCacheFolder(), 'micro-v1.jsonl')
  const line = (n: number) => `${JSON.stringify({ k: '/a.png', m: n, w: n, h: 1, d: 'data:image/png;base64,' })}\n`
  mkdirSync(thumbCacheFolder(), { recursive: true })
  // Starts with a broken line, as after a write that was cut off, followed by 3000 entries for one
  // path. The last wins, with a width of 2999, and the file shrinks to that single line.
  writeFileSync(file, `half a li\n${Array.from({ length: 3000 }, (_, n) => line(n)).join('')}`)
  micros.resetForTests()
  expect(await ask('getMicroThumbs', ['/a.png'])).toEqual([{ w: 2999, h: 1, d: 'data:image/png;base64,' }])
  expect(readFileSync(file, 'utf8')).toBe(line(2999))
  await ask('putMicroThumb', at('red.png'), 'data:image/png;base64,AA', 4, 3)
  // Two lines, each ending in a line break, split into three parts.
  await expect.poll(() => readFileSync(file, 'utf8').split('\n')).toHaveLength(3)
  micros.resetForTests()
  expect(await ask('getMicroThumbs', [at('red.png')])).toEqual([{ w: 4, h: 3, d: 'data:image/png;base64,AA' }])
})

test('the sweep takes what is old, then what was looked at longest ago', async () => {
  const inside = join(thumbCacheFolder(), '00')
  mkdirSync(inside, { recursive: true })
  // Whatever earlier tests left in the cache is dated to 1970, so that the sweep takes it as old
  // and it does not disturb the count.
  for (const sub of readdirSync(thumbCacheFolder(), { withFileTypes: true })) {
    if (sub.isDirectory())
      for (const name of readdirSync(join(thumbCacheFolder(), sub.name)))
        utimesSync(join(thumbCacheFolder(), sub.name, name), 1, 1)
  }
  const now = Date.now() / 1000
  // Twelve files of 100 bytes make 1200, each one second younger than the one before; number 0 is
  // the oldest.
  for (let n = 0; n < 12; n++) {
    writeFileSync(join(inside, `${n}.webp`), Buffer.alloc(100))
    utimesSync(join(inside, `${n}.webp`), now - 1000 + n, now - 1000 + n)
  }
  await cache.sweepThumbCache(1000)
  // Files 0 to 4 are gone and 700 bytes remain, so the sweep goes well below the limit of 1000 and
  // does not stop at it. The names are sorted as text, which puts 10 and 11 before 5.
  expect(readdirSync(inside).sort()).toEqual(['10', '11', '5', '6', '7', '8', '9'].map(n => `${n}.webp`))
})
