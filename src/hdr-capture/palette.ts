const MOST_COLOURS = 8
/** A colour that is closer than this to a heavier one is not told from it. */
const LEAST_DISTANCE = 40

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

/** Six hex digits for each pixel. */
export function packedColours(pixels: Uint8Array): string {
  let packed = ''
  for (let at = 0; at < pixels.length; at += 4) packed += hexOf([pixels[at + 2]!, pixels[at + 1]!, pixels[at]!])
  return packed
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

function hexOf(rgb: number[]): string {
  return rgb.map(value => value.toString(16).padStart(2, '0')).join('')
}
