import { execFile } from 'node:child_process'
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Display } from '../desktop.ts'
import { Picture } from '../picture.ts'

const run = promisify(execFile)

/** The pixels of the primary display. A browser can't see them, but a program of the platform may. */
export async function screenPicture(primary: Display): Promise<Picture | undefined> {
  try {
    // It fails when a window closes under it.
    if (process.platform === 'linux') return fromXwd(await xwd().catch(xwd), primary)
    if (process.platform === 'darwin') return await throughScreencapture()
  } catch {
    // No display, no such program, or no right to look.
  }
  return undefined
}

async function xwd(): Promise<Buffer> {
  return (await run('xwd', ['-root', '-silent'], { encoding: 'buffer', maxBuffer: 2 ** 29 })).stdout
}

/** Such a file is a head of 32-bit numbers, the colours, and then the rows; they go over all displays. */
function fromXwd(file: Buffer, { bounds, scale }: Display): Picture | undefined {
  const word = (place: number) => file.readUInt32BE(place * 4)
  const [head, wholeWidth, wholeHeight] = [word(0), word(4), word(5)]
  const [left, top] = [Math.round(bounds.x * scale), Math.round(bounds.y * scale)]
  const width = Math.min(Math.round(bounds.width * scale), wholeWidth - left)
  const height = Math.min(Math.round(bounds.height * scale), wholeHeight - top)
  const [bitsPerPixel, row, colours] = [word(11), word(12), word(19)]
  // Where a window that may be seen through is open, pixels come without the fourth byte, which is nobody's.
  const step = bitsPerPixel / 8
  if (step !== 3 && step !== 4) return undefined
  const start = head + colours * 12 + top * row + left * step
  const pixels = new Uint8Array(width * height * 4).fill(255)
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0, from = start + y * row; x < width; x++, from += step, to += 4) {
      pixels[to] = file[from]!
      pixels[to + 1] = file[from + 1]!
      pixels[to + 2] = file[from + 2]!
    }
  }
  // Other programs' windows are kept from it there, and nothing but black is left.
  if (process.env.WAYLAND_DISPLAY && pixels.every((part, at) => part === 0 || at % 4 === 3)) return undefined
  return Picture.fromBgra(pixels, width, height)
}

async function throughScreencapture(): Promise<Picture | undefined> {
  const file = join(tmpdir(), `screen-${process.pid}-${Date.now()}.png`)
  try {
    await run('/usr/sbin/screencapture', ['-x', '-m', '-t', 'png', file])
    return Picture.read(await readFile(file))
  } finally {
    await rm(file, { force: true })
  }
}
