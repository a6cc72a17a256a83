import { requireFfi } from './com.ts'
import { isHdrCaptureAvailable } from './screen-duplication.ts'

/** The sides of the squares that are read around the pointer. */
const LOUPE = 11
const PALETTE = 31
const SRCCOPY = 0x00cc0020
const EXCLUDE_FROM_CAPTURE = 0x11
const MOST_COLOURS = 8
/** A colour that is closer than this to a heavier one is not told from it. */
const LEAST_DISTANCE = 40

type Point = { x: number; y: number }
export type ScreenColours = {
  cursor(): Point
  /** Six hex digits for each pixel around a place, row by row. */
  around(at: Point): string
  palette(at: Point): PaletteEntry[]
  free(): void
}

let gdi: GdiCalls | undefined

/** Whether colours can be read from the screen: only Windows lets us. */
export function initGdiBindings(): boolean {
  try {
    if (isHdrCaptureAvailable()) gdi ??= gdiCalls()
  } catch {}
  return gdi !== undefined
}

/** Keeps a window of ours out of what is read from the screen. */
export function hideFromCapture(window: Uint8Array | undefined): void {
  if (window) gdi?.SetWindowDisplayAffinity(Buffer.from(window).readBigInt64LE(), EXCLUDE_FROM_CAPTURE)
}

export function openScreenColours(): ScreenColours {
  const calls = gdi!
  const screen = calls.GetDC(0)
  const memory = calls.CreateCompatibleDC(screen)
  const [loupe, palette] = [LOUPE, PALETTE].map(side => ({
    side,
    bitmap: calls.CreateCompatibleBitmap(screen, side, side),
    pixels: Buffer.alloc(side * side * 4),
    info: bitmapInfo(side),
  })) as [Square, Square]

  const read = ({ side, bitmap, pixels, info }: Square, { x, y }: Point): Buffer => {
    const half = (side - 1) / 2
    const before = calls.SelectObject(memory, bitmap)
    calls.BitBlt(memory, 0, 0, side, side, screen, x - half, y - half, SRCCOPY)
    // Its pixels can be had only while nothing draws on it.
    calls.SelectObject(memory, before)
    calls.GetDIBits(memory, bitmap, 0, side, pixels, info, 0)
    return pixels
  }
  return {
    cursor() {
      const point = Buffer.alloc(8)
      calls.GetCursorPos(point)
      return { x: point.readInt32LE(0), y: point.readInt32LE(4) }
    },
    around: at => packedColours(read(loupe, at)),
    palette: at => capturePalette(read(palette, at), PALETTE),
    free() {
      calls.DeleteDC(memory)
      for (const { bitmap } of [loupe, palette]) calls.DeleteObject(bitmap)
      calls.ReleaseDC(0, screen)
    },
  }
}

type Square = { side: number; bitmap: number | bigint; pixels: Buffer; info: Buffer }

/** A BITMAPINFOHEADER for four bytes each pixel, the uppermost row first. */
function bitmapInfo(side: number): Buffer {
  const info = Buffer.alloc(40)
  info.writeInt32LE(info.length, 0)
  info.writeInt32LE(side, 4)
  info.writeInt32LE(-side, 8)
  info.writeInt16LE(1, 12)
  info.writeInt16LE(32, 14)
  info.writeInt32LE(side * side * 4, 20)
  return info
}

export type PaletteEntry = {
  hex: string
  /** Its share of all these colours, up to 100. */
  pct: number
}
type Colour = { rgb: number[]; weight: number }

/** The colours that stand out in a square of pixels, blue first; those in its middle weigh most. */
export function capturePalette(pixels: Uint8Array, side: number): PaletteEntry[] {
  const kept: Colour[] = []
  for (const colour of similarTogether(pixels, side).sort((a, b) => b.weight - a.weight)) {
    if (kept.length === MOST_COLOURS) break
    if (kept.every(({ rgb }) => distance(rgb, colour.rgb) >= LEAST_DISTANCE)) kept.push(colour)
  }
  const total = kept.reduce((sum, { weight }) => sum + weight, 0) || 1
  return kept.map(({ rgb, weight }) => ({ hex: `#${hexOf(rgb)}`, pct: (weight / total) * 100 }))
}

/** Colours whose upper four bits agree count as one, which is their mean. */
function similarTogether(pixels: Uint8Array, side: number): Colour[] {
  const sums = new Map<number, Colour>()
  const middle = (side - 1) / 2
  const spread = 2 * (side / 4) ** 2
  for (let i = 0; i < side * side; i++) {
    const weight = Math.exp(-(((i % side) - middle) ** 2 + (Math.floor(i / side) - middle) ** 2) / spread)
    const [b, g, r] = pixels.subarray(i * 4, i * 4 + 3) as unknown as [number, number, number]
    const key = ((r >> 4) << 8) | ((g >> 4) << 4) | (b >> 4)
    const sum = sums.get(key) ?? { rgb: [0, 0, 0], weight: 0 }
    sums.set(key, { rgb: [r, g, b].map((value, c) => sum.rgb[c]! + weight * value), weight: sum.weight + weight })
  }
  // A mean that is whole may come out a trace below itself.
  const whole = (mean: number) => Math.trunc(mean + 1e-6)
  return [...sums.values()].map(({ rgb, weight }) => ({ rgb: rgb.map(sum => whole(sum / weight)), weight }))
}

function distance(a: number[], b: number[]): number {
  return a.reduce((sum, value, c) => sum + Math.abs(value - b[c]!), 0)
}

/** Six hex digits for each pixel. */
function packedColours(pixels: Uint8Array): string {
  let packed = ''
  for (let at = 0; at < pixels.length; at += 4) packed += hexOf([pixels[at + 2]!, pixels[at + 1]!, pixels[at]!])
  return packed
}

function hexOf(rgb: number[]): string {
  return rgb.map(value => value.toString(16).padStart(2, '0')).join('')
}

type Handle = number | bigint
type GdiCalls = ReturnType<typeof gdiCalls>

/** What reading colours from the screen needs of Windows' own libraries. Throws where they are not there. */
function gdiCalls() {
  const [user32, gdi32] = ['user32.dll', 'gdi32.dll'].map(name => requireFfi().load(name))
  const bound = {
    GetDC: user32!.func('intptr_t __stdcall GetDC(intptr_t window)'),
    ReleaseDC: user32!.func('int __stdcall ReleaseDC(intptr_t window, intptr_t context)'),
    GetCursorPos: user32!.func('bool __stdcall GetCursorPos(_Out_ uint8_t *point)'),
    SetWindowDisplayAffinity: user32!.func(
      'bool __stdcall SetWindowDisplayAffinity(intptr_t window, uint32_t affinity)',
    ),
    CreateCompatibleDC: gdi32!.func('intptr_t __stdcall CreateCompatibleDC(intptr_t like)'),
    CreateCompatibleBitmap: gdi32!.func(
      'intptr_t __stdcall CreateCompatibleBitmap(intptr_t like, int width, int height)',
    ),
    SelectObject: gdi32!.func('intptr_t __stdcall SelectObject(intptr_t context, intptr_t thing)'),
    DeleteObject: gdi32!.func('bool __stdcall DeleteObject(intptr_t thing)'),
    DeleteDC: gdi32!.func('bool __stdcall DeleteDC(intptr_t context)'),
    BitBlt: gdi32!.func(
      'bool __stdcall BitBlt(intptr_t to, int x, int y, int width, int height, intptr_t from, int fromX, int fromY, uint32_t how)',
    ),
    GetDIBits: gdi32!.func(
      'int __stdcall GetDIBits(intptr_t context, intptr_t bitmap, uint32_t first, uint32_t lines, _Out_ uint8_t *bits, _Inout_ uint8_t *info, uint32_t colours)',
    ),
  }
  return bound as Record<keyof typeof bound, (...values: unknown[]) => Handle>
}

export function resetForTests(): void {
  gdi = undefined
}
