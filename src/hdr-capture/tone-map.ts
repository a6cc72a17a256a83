/** The luminance of 1.0 in frames of half floats. */
const SCRGB_WHITE_NITS = 80
/** The luminance that becomes the white of an ordinary screen. */
const SDR_TARGET_NITS = 203
const DEFAULT_SOURCE_PEAK_NITS = 1000
/** Up to here light stays as it is; what is brighter moves closer together. */
const SHOULDER_START = 0.75

const PQ_M1 = 2610 / 16384
const PQ_M2 = (2523 / 4096) * 128
const PQ_C1 = 3424 / 4096
const PQ_C2 = (2413 / 4096) * 32
const PQ_C3 = (2392 / 4096) * 32
const PQ_PEAK_NITS = 10_000

const SRGB_LUT_MAX = 4096

export type Peaks = { sourcePeakNits?: number; targetPeakNits?: number }

/** From linear light in BT.709 colours, four half floats for each pixel, to the bytes of an ordinary screen. */
export function toneMapFp16BT709ToBgra8(
  pixels: Uint8Array,
  rowBytes: number,
  width: number,
  height: number,
  peaks: Peaks = {},
): Uint8Array {
  return bytesOfHalves(tightRows(pixels, rowBytes, width * 8, height), tableFor(peaks))
}

/** From HDR10: BT.2020 colours in ten bits each, red lowest, with the PQ curve. */
export function toneMapHdr10BT2020ToBgra8(
  pixels: Uint8Array,
  rowBytes: number,
  width: number,
  height: number,
  peaks: Peaks = {},
): Uint8Array {
  const { target, ratio } = curveOf(peaks)
  const nits = Float64Array.from({ length: 1024 }, (_, code) => pqToLinearNits(code / 1023))
  const rows = tightRows(pixels, rowBytes, width * 4, height)
  const words = new DataView(rows.buffer, rows.byteOffset, rows.byteLength)
  const bgra = new Uint8Array(width * height * 4)
  const byte = (linear: number) => linearToSrgb8(pragmaticToneMap(linear / target, ratio))
  for (let at = 0, before: number | undefined; at < bgra.length; at += 4) {
    const word = words.getUint32(at, true)
    if (word === before) {
      bgra.copyWithin(at, at - 4, at)
      continue
    }
    before = word
    const [r, g, b] = bt2020ToBt709(nits[word & 1023]!, nits[(word >>> 10) & 1023]!, nits[(word >>> 20) & 1023]!)
    bgra[at] = byte(b)
    bgra[at + 1] = byte(g)
    bgra[at + 2] = byte(r)
    bgra[at + 3] = 255
  }
  return bgra
}

/** Rows without the space that may follow each of them. */
export function tightRows(pixels: Uint8Array, rowBytes: number, wanted: number, height: number): Uint8Array {
  if (rowBytes === wanted) return pixels.subarray(0, wanted * height)
  const rows = new Uint8Array(wanted * height)
  for (let y = 0; y < height; y++) rows.set(pixels.subarray(y * rowBytes, y * rowBytes + wanted), y * wanted)
  return rows
}

let table: { key: string; bytes: Uint8Array } | undefined

/** A byte for each of the half floats there are: each colour of a pixel depends on its own 16 bits alone. */
function tableFor(peaks: Peaks): Uint8Array {
  const { target, ratio } = curveOf(peaks)
  const key = `${target} ${ratio}`
  if (table?.key !== key) {
    const scale = SCRGB_WHITE_NITS / target
    const byte = (bits: number) => linearToSrgb8(pragmaticToneMap(halfBitsToFloat(bits) * scale, ratio))
    table = { key, bytes: Uint8Array.from({ length: 65_536 }, (_, bits) => byte(bits)) }
  }
  return table.bytes
}

function curveOf({ sourcePeakNits = DEFAULT_SOURCE_PEAK_NITS, targetPeakNits = SDR_TARGET_NITS }: Peaks) {
  return { target: targetPeakNits, ratio: Math.max(1.01, sourcePeakNits / targetPeakNits) }
}

export function halfBitsToFloat(bits: number): number {
  const sign = bits & 0x8000 ? -1 : 1
  const exponent = (bits >> 10) & 31
  const mantissa = bits & 1023
  if (exponent === 0) return sign * 2 ** -14 * (mantissa / 1024)
  if (exponent === 31) return mantissa ? Number.NaN : sign * Number.POSITIVE_INFINITY
  return sign * 2 ** (exponent - 15) * (1 + mantissa / 1024)
}

function pqToLinearNits(code: number): number {
  if (code <= 0) return 0
  const n = code ** (1 / PQ_M2)
  const divisor = PQ_C2 - PQ_C3 * n
  return divisor <= 0 ? PQ_PEAK_NITS : PQ_PEAK_NITS * (Math.max(n - PQ_C1, 0) / divisor) ** (1 / PQ_M1)
}

function bt2020ToBt709(r: number, g: number, b: number): [r: number, g: number, b: number] {
  return [
    1.660491 * r - 0.587641 * g - 0.07285 * b,
    -0.12455 * r + 1.1329 * g - 0.008349 * b,
    -0.018151 * r - 0.100579 * g + 1.11873 * b,
  ]
}

/** `ratio` is how bright the source can be, where 1 is white. */
export function pragmaticToneMap(linear: number, ratio: number): number {
  if (linear <= 0) return 0
  if (linear <= SHOULDER_START) return linear
  if (linear >= ratio) return 1
  const left = 1 - (linear - SHOULDER_START) / (ratio - SHOULDER_START)
  return SHOULDER_START + (1 - SHOULDER_START) * (1 - left ** 3)
}

let srgbLut: Uint8Array | undefined

export function linearToSrgb8(linear: number): number {
  if (linear >= 1) return 255
  srgbLut ??= Uint8Array.from({ length: SRGB_LUT_MAX + 1 }, (_, i) => to8(linearToSrgb(i / SRGB_LUT_MAX)))
  // What is no number at all is black.
  return linear > 0 ? srgbLut[Math.floor(linear * SRGB_LUT_MAX + 0.5)]! : 0
}

function linearToSrgb(linear: number): number {
  if (linear <= 0) return 0
  if (linear >= 1) return 1
  return linear <= 0.0031308 ? 12.92 * linear : 1.055 * linear ** (1 / 2.4) - 0.055
}

function to8(value: number): number {
  return Math.min(255, Math.max(0, Math.floor(value * 255 + 0.5)))
}

// Puts the byte that a table has for it in place of each half float of a picture. It runs as WebAssembly: the process stands
// still meanwhile, and plain JavaScript takes twice as long. The program is what AssemblyScript 0.28 makes of this source
// with `asc loop.ts -O3 --noAssert --enable simd --runtime stub --importMemory`:
//
//   // Two pixels a step; a pair that is like the one before needs no look at the table, which lies at 0.
//   export function loop(from: usize, to: usize, end: usize): void {
//     let before = i64x2.splat(0), out: u64 = 0xff000000ff000000;
//     while (to < end) {
//       const both = v128.load(from);
//       if (v128.any_true(v128.xor(both, before))) {
//         before = both;
//         out = bgra(load<u64>(from)) | (bgra(load<u64>(from, 8)) << 32);
//       }
//       store<u64>(to, out);
//       from += 16; to += 8;
//     }
//   }
//   @inline function bgra(pixel: u64): u64 {
//     return 0xff000000 | (byte(pixel) << 16) | (byte(pixel >> 16) << 8) | byte(pixel >> 32);
//   }
//   @inline function byte(half: u64): u64 { return <u64>load<u8>(<usize>(half & 0xffff)); }
const PROGRAM =
  'AGFzbQEAAAABBwFgA39/fwACDwEDZW52Bm1lbW9yeQIAAAMCAQAHEQIEbG9vcAAABm1lbW9yeQIACsgBAcUBAgJ7AX5CgICA+I+AgIB/IQUDQC' +
  'ABIAJJBEAgAP0ABAAiBCAD/VH9UwRAIAApAwAiBUIgiEL//wODpzEAACAFQv//A4OnMQAAQhCGQoCAgPgPhCAFQhCIQv//A4OnMQAAQgiGhIQg' +
  'ACkDCCIFQiCIQv//A4OnMQAAIAVC//8Dg6cxAABCEIZCgICA+A+EIAVCEIhC//8Dg6cxAABCCIaEhEIghoQhBSAEIQMLIAEgBTcDACAAQRBqIQ' +
  'AgAUEIaiEBDAELCws='

const TABLE_BYTES = 65_536
/** Few enough to stay in the processor's own memory on their way. */
const PIXELS_A_TIME = 65_536
const HALVES_AT = TABLE_BYTES
const BYTES_AT = HALVES_AT + PIXELS_A_TIME * 8
const PAGE_BYTES = 65_536

type Loop = { memory: Uint8Array; run(from: number, to: number, end: number): void }
let loop: Loop | undefined

/** `halves` has four half floats for each pixel, red first. `table` has a byte for each half float, and 0 for zero. */
function bytesOfHalves(halves: Uint8Array, table: Uint8Array): Uint8Array {
  loop ??= openLoop()
  const { memory, run } = loop
  memory.set(table)
  const bgra = new Uint8Array(halves.length / 2)
  for (let at = 0; at < bgra.length; at += PIXELS_A_TIME * 4) {
    const some = halves.subarray(at * 2, (at + PIXELS_A_TIME * 4) * 2)
    memory.set(some, HALVES_AT)
    const end = BYTES_AT + some.length / 2
    run(HALVES_AT, BYTES_AT, end)
    bgra.set(memory.subarray(BYTES_AT, end), at)
  }
  return bgra
}

function openLoop(): Loop {
  // The last step may write one pixel more than there are.
  const memory = new WebAssembly.Memory({ initial: (BYTES_AT + PIXELS_A_TIME * 4) / PAGE_BYTES + 1 })
  const program = new WebAssembly.Module(Buffer.from(PROGRAM, 'base64'))
  const { exports } = new WebAssembly.Instance(program, { env: { memory } })
  return { memory: new Uint8Array(memory.buffer), run: exports.loop as Loop['run'] }
}
