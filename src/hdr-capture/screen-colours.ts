import { type GdiCalls, gdiCalls } from './gdi-calls.ts'
import { capturePalette, type PaletteEntry, packedColours } from './palette.ts'
import { isHdrCaptureAvailable } from './screen-duplication.ts'

/** The sides of the squares that are read around the pointer. */
const LOUPE = 11
const PALETTE = 31
const SRCCOPY = 0x00cc0020
const EXCLUDE_FROM_CAPTURE = 0x11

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

export function resetForTests(): void {
  gdi = undefined
}
