/*
 * Puts a small script named `xwd` first in the PATH, which prints a made-up screen of two by two
 * pixels, and checks what `screenPicture` reads from it. These tests run on Linux alone, where the
 * picture comes from that program.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { screenPicture } from './screen-picture.ts'

const [width, height] = [2, 2]
const bounds = { x: 0, y: 0, width, height }
const primary = { bounds, workArea: bounds, scale: 1 }
const onLinux = test.skipIf(process.platform !== 'linux')

/** Has the platform's program show these pixels, each a blue, a green and a red. */
function showing(pixel: (at: number) => number[], bits = 32): void {
  const folder = tempFolder('xwd')
  const row = 12
  // Places not named below stay 0, also place 19, the number of colours, so the rows begin right
  // at byte 100.
  const head = Buffer.alloc(100)
  const fields = { 0: 100, 4: width, 5: height, 11: bits, 12: row }
  for (const [place, value] of Object.entries(fields)) head.writeUInt32BE(value, Number(place) * 4)
  const pixels = Buffer.alloc(row * height)
  // Rows are 12 bytes apart, longer than their pixels: the last pixel lies at 12 + 4 = 16 with 32
  // bits, at 12 + 3 = 15 with 24.
  for (let at = 0; at < 4; at++) pixels.set(pixel(at), (at >> 1) * row + (at % 2) * (bits / 8))
  writeFileSync(join(folder, 'screen'), Buffer.concat([head, pixels]))
  writeFileSync(join(folder, 'xwd'), `#!/bin/sh\ncat '${join(folder, 'screen')}'\n`)
  chmodSync(join(folder, 'xwd'), 0o755)
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
}

// A window that may be seen through makes them 24.
onLinux.each([32, 24])('the screen is read where a pixel has %i bits', async bits => {
  showing(at => [at, 10, 200], bits)
  const picture = await screenPicture(primary)
  // The fourth byte is 255 in both cases, though the file holds 0 or none there.
  expect([...picture!.bgra()]).toEqual([0, 1, 2, 3].flatMap(blue => [blue, 10, 200, 255]))
})

onLinux('under Wayland a black screen is one that could not be read', async () => {
  showing(() => [0, 0, 0])
  // An empty name counts as no Wayland, so black is taken as a real picture.
  vi.stubEnv('WAYLAND_DISPLAY', '')
  expect(await screenPicture(primary)).toBeDefined()
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  expect(await screenPicture(primary)).toBeUndefined()
})
