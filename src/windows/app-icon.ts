import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Picture } from '../desktop/picture.ts'

/** The icon of windows and of the tray; without a usable file of the install it is drawn here, in one size. */
export function appIcon(applicationFolder: string, side = 128): Picture {
  const shipped = pictureIn(join(applicationFolder, 'assets', 'icon.png'))
  return shipped && !shipped.empty ? shipped.resize(side, side) : createQuadIcon()
}

function pictureIn(file: string): Picture | undefined {
  try {
    return Picture.read(readFileSync(file))
  } catch {
    return undefined
  }
}

const SIDE = 128
const LAST = SIDE - 1
const ROUND = 28
const TILE = 36
const TILE_ROUND = 6
const GLOW = 18
const WHITE = 250
const FROM = [14, 165, 233]
const TO = [2, 132, 199]
const TILES: Array<{ x: number; y: number; colour: number[] }> = [
  { x: 24, y: 24, colour: [WHITE, WHITE, WHITE] },
  { x: 68, y: 24, colour: [81, 179, 226] },
  { x: 24, y: 68, colour: [81, 179, 226] },
  { x: 68, y: 68, colour: [81, 179, 226] },
]

/** Velloran's icon, for an install that lacks the file: four tiles on blue, the first one lit. */
function createQuadIcon(): Picture {
  const rgba = new Uint8Array(SIDE * SIDE * 4)
  const put = (x: number, y: number, colour: number[], alpha = 255) => rgba.set([...colour, alpha], (y * SIDE + x) * 4)
  for (let y = 0; y < SIDE; y++) {
    for (let x = 0; x < SIDE; x++) {
      const alpha = groundAlpha(x, y)
      if (alpha !== undefined) put(x, y, gradient(x, y), alpha)
    }
  }
  drawGlow(put)
  for (const tile of TILES) drawTile(tile, put)
  return new Picture(SIDE, SIDE, rgba)
}
type Put = (x: number, y: number, colour: number[], alpha?: number) => void

function groundAlpha(x: number, y: number): number | undefined {
  const [dx, dy] = [Math.min(x, LAST - x), Math.min(y, LAST - y)]
  if (dx >= ROUND || dy >= ROUND) return 255
  const distance = Math.hypot(ROUND - dx, ROUND - dy)
  if (distance <= ROUND - 1) return 255
  return distance <= ROUND ? Math.round((ROUND - distance) * 255) : undefined
}

function gradient(x: number, y: number): number[] {
  return FROM.map((from, i) => Math.round(from + ((TO[i]! - from) * (x + y)) / (LAST * 2)))
}

function drawGlow(put: Put): void {
  const { x: left, y: top } = TILES[0]!
  const gap = (at: number, from: number) => Math.max(from - at, at - (from + TILE - 1), 0)
  for (let y = top - GLOW; y < top + TILE + GLOW; y++) {
    for (let x = left - GLOW; x < left + TILE + GLOW; x++) {
      const distance = Math.hypot(gap(x, left), gap(y, top))
      const strength = Math.max(0, 1 - distance / GLOW) ** 3 * 0.9
      if (distance === 0 || strength <= 0.01) continue
      const lit = gradient(x, y).map(channel => Math.round(channel + (WHITE - channel) * strength))
      put(x, y, lit)
    }
  }
}

function drawTile(tile: (typeof TILES)[number], put: Put): void {
  const fromCorner = (at: number) => TILE_ROUND - Math.min(at, TILE - 1 - at)
  for (let y = 0; y < TILE; y++) {
    for (let x = 0; x < TILE; x++) {
      const [dx, dy] = [fromCorner(x), fromCorner(y)]
      if (dx > 0 && dy > 0 && dx * dx + dy * dy > TILE_ROUND * TILE_ROUND) continue
      put(tile.x + x, tile.y + y, tile.colour)
    }
  }
}
