import type { NativeImage } from 'electron'
import { Picture } from '../picture.ts'
import { electron } from './platform.ts'

/** Both count their pixels alike, whatever the display's scale. */
export function toImage(picture: Picture): NativeImage {
  const { width, height } = picture
  return electron().nativeImage.createFromBitmap(Buffer.from(picture.bgra()), { width, height, scaleFactor: 1 })
}

export function toPicture(image: NativeImage): Picture | undefined {
  if (image.isEmpty()) return undefined
  const scale = Math.max(...image.getScaleFactors())
  const { width, height } = image.getSize(scale)
  return Picture.fromBgra(image.toBitmap({ scaleFactor: scale }), Math.round(width * scale), Math.round(height * scale))
}
