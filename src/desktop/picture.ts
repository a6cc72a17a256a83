// Pictures, the same under both hosts: nearly every call answers at once. Screens give their bytes as BGRA.
import { Transformer } from '@napi-rs/image'

export class Picture {
  readonly width: number
  readonly height: number
  /** Four bytes for each pixel, row by row. */
  readonly rgba: Uint8Array

  constructor(width: number, height: number, rgba: Uint8Array) {
    this.width = width
    this.height = height
    this.rgba = rgba
  }

  static fromBgra(bytes: Uint8Array, width: number, height: number): Picture {
    return new Picture(width, height, redAndBlueSwapped(bytes))
  }

  /** PNG, JPEG, WebP, BMP and more; absent when the bytes are none of them. */
  static read(bytes: Uint8Array): Picture | undefined {
    try {
      const image = new Transformer(bytes)
      const { width, height } = image.metadataSync()
      return new Picture(width, height, fourBytesEach(image.rawPixelsSync(), width * height))
    } catch {
      return undefined
    }
  }

  get empty(): boolean {
    return this.width === 0 || this.height === 0
  }

  crop(x: number, y: number, width: number, height: number): Picture {
    return new Picture(width, height, this.#image().crop(x, y, width, height).rawPixelsSync())
  }

  /** The width alone keeps the shape. */
  resize(width: number, height = Math.max(1, Math.round((this.height * width) / this.width))): Picture {
    return new Picture(width, height, this.#image().fastResize({ width, height }).rawPixelsSync())
  }

  bgra(): Uint8Array {
    return redAndBlueSwapped(this.rgba)
  }
  png(): Uint8Array {
    return this.#image().pngSync()
  }
  jpeg(quality: number): Uint8Array {
    return this.#image().jpegSync(quality)
  }
  /** The same beside the process, for pictures as large as a screen. */
  encoded(format: 'png' | 'jpeg', quality: number): Promise<Uint8Array> {
    return format === 'png' ? this.#image().png() : this.#image().jpeg(quality)
  }

  #image(): Transformer {
    return Transformer.fromRgbaPixels(this.rgba, this.width, this.height)
  }
}

function redAndBlueSwapped(bytes: Uint8Array): Uint8Array {
  // `slice` of a Buffer would not copy.
  const words = new Uint32Array(new Uint8Array(bytes).buffer)
  for (let i = 0; i < words.length; i++) {
    const word = words[i]!
    words[i] = (word & 0xff00ff00) | ((word & 255) << 16) | ((word >>> 16) & 255)
  }
  return new Uint8Array(words.buffer)
}

/** A JPEG has three bytes for a pixel, a grey picture one. */
function fourBytesEach(raw: Uint8Array, pixels: number): Uint8Array {
  const size = raw.length / pixels
  if (size === 4) return raw
  const rgba = new Uint8Array(pixels * 4).fill(255)
  for (let i = 0; i < pixels; i++) {
    for (let c = 0; c < 3; c++) rgba[i * 4 + c] = raw[i * size + (size < 3 ? 0 : c)]!
    if (size === 2) rgba[i * 4 + 3] = raw[i * 2 + 1]!
  }
  return rgba
}
