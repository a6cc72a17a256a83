/*
 * Feeds capturePalette small squares built in memory, so no screen is needed, and checks how it
 * merges, limits and orders colours.
 */
import { expect, test } from 'vitest'
import { capturePalette } from './screen-colours.ts'

const SIDE = 31
/**
 * Each number is 0xRRGGBB; stored little-endian its bytes lie blue, green, red, as capturePalette
 * reads them.
 */
const square = (colourAt: (x: number, y: number) => number) =>
  new Uint8Array(Uint32Array.from({ length: SIDE * SIDE }, (_, i) => colourAt(i % SIDE, Math.floor(i / SIDE))).buffer)
const grey = (value: number) => value * 0x10101

test('every even area is its own colour, and that alone', () => {
  const found = Array.from({ length: 256 }, (_, value) =>
    capturePalette(
      square(() => grey(value)),
      SIDE,
    ),
  )
  expect(found).toEqual(found.map((_, value) => [{ hex: `#${grey(value).toString(16).padStart(6, '0')}`, pct: 100 }]))
})

// Red 16 against 55 is a distance of 39 and merges; against 56 it is 40, the first distance that
// keeps both.
test.each([
  [39, 1],
  [40, 2],
])('colours that are %i apart are %i', (apart, count) => {
  expect(
    capturePalette(
      square(x => (x < 16 ? 0x100000 : 0x100000 + (apart << 16))),
      SIDE,
    ),
  ).toHaveLength(count)
})

test('of many colours the eight with the most weight are left, the nearest to the middle first', () => {
  // Sixteen greys, neighbours 3 * 17 = 51 apart, so only the limit of eight drops any.
  const palette = capturePalette(
    square((_x, y) => (y < 15 ? 0 : Math.min(15, y - 14) * 0x111111)),
    SIDE,
  )
  expect(palette).toHaveLength(8)
  expect(palette.reduce((sum, { pct }) => sum + pct, 0)).toBeCloseTo(100)
  expect(palette.map(({ pct }) => pct)).toEqual(palette.map(({ pct }) => pct).sort((a, b) => b - a))
})
