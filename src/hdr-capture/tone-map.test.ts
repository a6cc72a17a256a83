/*
 * Checks the tone mapping with single grey pixels whose bytes are known, then with whole frames
 * for layout, padding and channel order. Going through the public converters also covers the
 * lookup table and the WebAssembly loop behind them.
 */
import { expect, test } from 'vitest'
import {
  halfBitsToFloat,
  linearToSrgb8,
  type Peaks,
  pragmaticToneMap,
  toneMapFp16BT709ToBgra8,
  toneMapHdr10BT2020ToBgra8,
} from './tone-map.ts'

/** The blue byte of a grey pixel. */
const half = (bits: number, peaks?: Peaks) =>
  toneMapFp16BT709ToBgra8(new Uint8Array(new Uint16Array([bits, bits, bits, 0]).buffer), 8, 1, 1, peaks)[0]
/**
 * The factor repeats the code in the red, green and blue fields, each ten bits wide.
 */
const hdr10 = (code: number) =>
  toneMapHdr10BT2020ToBgra8(new Uint8Array(new Uint32Array([code * 0x100401]).buffer), 4, 1, 1)[0]

// For example 0x3800 is 0.5, so 40 nits; 40 / 203 is about 0.197 of white, below the shoulder, and
// its sRGB byte is 123.
test.each([
  ['half of 80 nits', 0x3800, 123],
  ['80 nits', 0x3c00, 168],
  ['200 nits, on the shoulder', 0x4100, 230],
  ['1,000 nits', 0x4a40, 255],
  ['infinite', 0x7c00, 255],
  ['less than nothing', 0xfc00, 0],
  ['minus zero', 0x8000, 0],
  ['next to nothing', 0x0001, 0],
  ['no number', 0x7e00, 0],
])('light that is %s', (_what, bits, byte) => {
  expect(half(bits)).toBe(byte)
})

test('a dimmer screen leaves less room above white, and one that tells no peak none', () => {
  // A peak of 0 is raised to a ratio of 1.01, so 200 nits already comes out as 255.
  expect([400, 0, 1000].map(sourcePeakNits => half(0x4100, { sourcePeakNits }))).toEqual([240, 255, 230])
})

test('every half float becomes what its formula gives, in a frame of odd size with space after its rows', () => {
  // 4681 * 7 is 32,767 pixels, an odd number for a loop that takes two at a time. Red and green
  // together run from 0 to 65,533, blue runs downwards, and 24 bytes of padding follow each row.
  const [width, height, rowBytes] = [4681, 7, 4681 * 8 + 24]
  const frame = new Uint16Array((rowBytes * height) / 2).fill(0x3c00)
  let bits = 0
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) frame.set([bits++, bits++, 65_535 - bits, bits], (y * rowBytes) / 2 + x * 4)
  }
  const bgra = toneMapFp16BT709ToBgra8(new Uint8Array(frame.buffer), rowBytes, width, height)
  const byte = (x: number) => linearToSrgb8(pragmaticToneMap(halfBitsToFloat(x & 65_535) * (80 / 203), 1000 / 203))
  const wanted = new Uint8Array(width * height * 4)
  for (let i = 0; i < width * height; i++) {
    wanted.set([byte(65_535 - 2 * (i + 1)), byte(2 * i + 1), byte(2 * i), 255], i * 4)
  }
  expect(bgra.length).toBe(wanted.length)
  expect(Buffer.compare(bgra, wanted)).toBe(0)
})

test.each([
  [0, 0],
  [520, 186],
  [592, 230],
  [700, 250],
  [800, 255],
  [1023, 255],
])('the HDR10 code %i is %i', (code, byte) => {
  expect(hdr10(code)).toBe(byte)
})

test('colours of HDR10 keep their places', () => {
  // Red, black, green and blue, with a 9 as padding after each pair; the output bytes start with
  // blue.
  const frame = new Uint32Array([1000, 0, 9, 1000 << 10, 1000 << 20, 9])
  const bgra = toneMapHdr10BT2020ToBgra8(new Uint8Array(frame.buffer), 12, 2, 2)
  expect([...bgra]).toEqual([0, 0, 255, 255, 0, 0, 0, 255, 0, 255, 0, 255, 255, 0, 0, 255])
})
