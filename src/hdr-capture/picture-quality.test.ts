/*
 * Checks how raw screen pixels become data addresses, placeholders and cut-outs. Pictures are made
 * so that their pixels tell where they came from, encoded, then decoded again and compared in
 * kind, size or bytes.
 */
import { expect, test } from 'vitest'
import { Picture } from '../desktop/picture.ts'
import { captureEncodeFor, cropBgra8, encodeBgra8, encodeBgra8ToBlurPlaceholder } from './picture-quality.ts'
import type { Bgra } from './screen-duplication.ts'

/** Every pixel tells its place: its column in blue, its row in green. */
function placed(width: number, height: number): Bgra {
  const pixels = new Uint8Array(width * height * 4)
  // Bytes wrap at 256, so places are unique only up to that width and height; the tests that
  // compare pixels by place stay below it.
  for (let i = 0; i < width * height; i++) pixels.set([i % width, Math.floor(i / width), 7, 255], i * 4)
  return { pixels, width, height }
}
/**
 * Takes a data address apart and decodes it. Text of another form matches nothing, and taking it
 * apart then throws, which fails the test.
 */
function read(address: string) {
  const [, kind, data] = /^data:image\/(\w+);base64,(.+)$/.exec(address)!
  return { kind, picture: Picture.read(Buffer.from(data!, 'base64'))! }
}

// Compact takes three quarters of each side: 1366 gives 1024.5, rounded to 1025, and a side of 1
// stays 1. An unknown preset is treated like balanced.
test.each([
  ['maximum', 1366, 768, 'png 1366x768'],
  ['balanced', 1366, 768, 'jpeg 1366x768'],
  ['compact', 1920, 1080, 'jpeg 1440x810'],
  ['compact', 1366, 768, 'jpeg 1025x576'],
  ['compact', 1, 1, 'jpeg 1x1'],
  ['anything else', 20, 10, 'jpeg 20x10'],
])('a %s capture of %i x %i is %s', async (preset, width, height, wanted) => {
  const { kind, picture } = read(await encodeBgra8(placed(width, height), captureEncodeFor(preset)))
  expect(`${kind} ${picture.width}x${picture.height}`).toBe(wanted)
})

test('the highest quality keeps every pixel', async () => {
  const given = placed(200, 100)
  const { picture } = read(await encodeBgra8(given, captureEncodeFor('maximum')))
  // Equal in all four bytes, because placed already sets the fourth to the 255 that encoding puts
  // there.
  expect(Buffer.compare(picture.bgra(), given.pixels)).toBe(0)
})

test.each(['maximum', 'balanced', 'compact'])('a %s capture shows a screen whose fourth bytes are 0', async preset => {
  // One even grey, so that neither resizing nor JPEG's losses shift the 200 that is looked for.
  const pixels = new Uint8Array(40 * 40 * 4).map((_, i) => (i % 4 === 3 ? 0 : 200))
  const { picture } = read(await encodeBgra8({ pixels, width: 40, height: 40 }, captureEncodeFor(preset)))
  expect([...picture.rgba.subarray(0, 4)]).toEqual([200, 200, 200, 255])
})

// The longer side shrinks to 32 at most: 1920 is divided by 60, and so 1080 gives 18. For 1000 x
// 10 the height would be 0.32 and is raised to 1, while 20 x 10 is not enlarged.
test.each([
  [1920, 1080, 32, 18],
  [1000, 10, 32, 1],
  [20, 10, 20, 10],
  [33, 33, 32, 32],
])('the placeholder of %i x %i is %i x %i', (width, height, w, h) => {
  const { kind, picture } = read(encodeBgra8ToBlurPlaceholder(placed(width, height)))
  expect([kind, picture.width, picture.height]).toEqual(['jpeg', w, h])
})

test.each([
  ['in its middle', { x: 2, y: 1, width: 3, height: 2 }, [2, 1, 3, 2]],
  ['over its right lower corner', { x: 8, y: 4, width: 9, height: 9 }, [8, 4, 2, 1]],
  ['before its edge', { x: -5, y: -5, width: 3, height: 2 }, [0, 0, 3, 2]],
  ['of its whole width', { x: 0, y: 2, width: 10, height: 2 }, [0, 2, 10, 2]],
])('an area %s is cut out', (_where, area, [x, y, width, height]) => {
  // The first two bytes are the column and row of the cut-out's first pixel, so they show where it
  // was taken. From 8, 4 only 2 columns and 1 row are left of 10 x 5.
  const crop = cropBgra8(placed(10, 5), area)
  expect([...crop.pixels.subarray(0, 2), crop.width, crop.height, crop.pixels.length]).toEqual([
    x,
    y,
    width,
    height,
    width! * height! * 4,
  ])
})

test('nothing is cut out beside a picture, and no wrong number of bytes is taken for one', async () => {
  // The area starts at column 10, just past the last one, 9, so no width is left.
  expect(cropBgra8(placed(10, 5), { x: 10, y: 0, width: 4, height: 4 })).toMatchObject({ width: 0, height: 0 })
  // Claims a sixth row that its 200 bytes do not hold.
  const short = { ...placed(10, 5), height: 6 }
  await expect(encodeBgra8(short, captureEncodeFor(''))).rejects.toThrow(
    'encodeBgra8: buffer length 200 does not match 10x6 BGRA8 (240)',
  )
  // This one throws at once instead of rejecting a promise, so it is wrapped in a function.
  expect(() => encodeBgra8ToBlurPlaceholder(short)).toThrow('buffer length 200 does not match 10x6')
})
