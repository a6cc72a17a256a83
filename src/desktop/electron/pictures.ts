import type { NativeImage } from 'electron'
import { Picture } from '../picture.ts'
import { electron } from './platform.ts'

// By way of PNG: in its bitmaps, Electron has other colours for what is half transparent.

export function toImage(picture: Picture): NativeImage {
  return electron().nativeImage.createFromBuffer(Buffer.from(picture.png()))
}

/** As sharp as the picture is, whatever the display's scale. */
export function toPicture(image: NativeImage): Picture | undefined {
  if (image.isEmpty()) return undefined
  return Picture.read(image.toPNG({ scaleFactor: Math.max(...image.getScaleFactors()) }))
}

/** A screen is large, and nothing of it transparent. */
export function screenToPicture(image: NativeImage): Picture | undefined {
  if (image.isEmpty()) return undefined
  const { width, height } = image.getSize()
  return Picture.fromBgra(image.toBitmap(), width, height)
}
