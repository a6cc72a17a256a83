import { pictureAddress } from '../base/data-address.ts'
import type { Bounds } from '../desktop/desktop.ts'
import { Picture } from '../desktop/picture.ts'
import type { Bgra } from './screen-duplication.ts'
import { tightRows } from './tone-map.ts'

export type CaptureEncoding = { format: 'png' | 'jpeg'; quality: number; widthScale: number }

/** What the person's choice of quality means. */
export function captureEncodeFor(preset: string): CaptureEncoding {
  if (preset === 'maximum') return { format: 'png', quality: 100, widthScale: 1 }
  if (preset === 'compact') return { format: 'jpeg', quality: 75, widthScale: 0.75 }
  return { format: 'jpeg', quality: 92, widthScale: 1 }
}

export async function encodeBgra8({ pixels, width, height }: Bgra, encoding: CaptureEncoding): Promise<string> {
  const bytes = width * height * 4
  if (pixels.length !== bytes)
    throw new Error(`encodeBgra8: buffer length ${pixels.length} does not match ${width}x${height} BGRA8 (${bytes})`)
  const picture = Picture.fromBgra(pixels, width, height)
  // A screen's fourth byte is nobody's: what stands there would make the picture clear, or black once it is resized.
  for (let i = 3; i < bytes; i += 4) picture.rgba[i] = 255
  return encodeCapture(picture, encoding)
}

/** The picture as a data address. */
export async function encodeCapture(picture: Picture, encoding: CaptureEncoding): Promise<string> {
  const { format, quality, widthScale } = encoding
  const side = (length: number) => Math.max(1, Math.round(length * widthScale))
  const scaled = widthScale < 1 ? picture.resize(side(picture.width), side(picture.height)) : picture
  return pictureAddress(format, await scaled.encoded(format, quality))
}

/** A tiny picture that is there at once, to be shown large and blurred until the whole one has come. */
export function encodeBgra8ToBlurPlaceholder(
  { pixels, width, height }: Bgra,
  { maxEdge = 32, quality = 50 } = {},
): string {
  if (pixels.length !== width * height * 4)
    throw new Error(`encodeBgra8ToBlurPlaceholder: buffer length ${pixels.length} does not match ${width}x${height}`)
  const scale = Math.min(1, maxEdge / Math.max(width, height))
  const [w, h] = [Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale))]
  // A pixel here and there will do.
  const small = new Uint8Array(w * h * 4)
  for (let y = 0; y < h; y++) {
    const row = Math.trunc((y * height) / h) * width
    for (let x = 0; x < w; x++) {
      const from = (row + Math.trunc((x * width) / w)) * 4
      small.set(pixels.subarray(from, from + 4), (y * w + x) * 4)
    }
  }
  return pictureAddress('jpeg', Picture.fromBgra(small, w, h).jpeg(quality))
}

/** What of the area lies inside the picture; its size is 0 x 0 when that is nothing. */
export function cropBgra8({ pixels, width, height }: Bgra, area: Bounds): Bgra {
  const within = (length: number, most: number) => Math.min(most, Math.max(0, Math.trunc(length)))
  const [left, top] = [within(area.x, width), within(area.y, height)]
  const crop = { width: within(area.width, width - left), height: within(area.height, height - top) }
  if (crop.width === 0 || crop.height === 0) return { pixels: new Uint8Array(), width: 0, height: 0 }
  const rows = tightRows(pixels.subarray((top * width + left) * 4), width * 4, crop.width * 4, crop.height)
  return { ...crop, pixels: rows }
}
