/*
 * Builds shortcut files byte by byte and checks the path that `shortcutTarget` reads from each: on
 * a drive, on a share, or none.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { shortcutTarget } from './shortcut-target.ts'

const numbers = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer)
const text = (words: string) => Buffer.from(`${words}\0`, 'latin1')
const wide = (words: string) => Buffer.from(`${words}\0`, 'utf16le')

/** The part of a shortcut that tells a path, after a head and a list of two bytes. */
function shortcut(...place: Buffer[]): Buffer {
  const head = Buffer.alloc(0x4c)
  head.writeUInt32LE(0x4c, 0)
  // 3 sets both flags, the list of items and the place, so the reader has to skip the list first.
  head.writeUInt32LE(3, 0x14)
  const bytes = Buffer.concat(place)
  // The length counts its own four bytes, and offsets in the place are counted from it: six more
  // numbers put the first text at 28, or 0x1c.
  return Buffer.concat([head, Buffer.from([2, 0, 0, 0]), numbers(bytes.length + 4), bytes])
}

const onDrive = 'C:\\Users\\Jörg\\Plan.pdf'
const share = Buffer.concat([numbers(37, 0, 20, 0, 0), text('\\\\office\\plans')])
// A second number of 0x24 or more makes the reader take the wide texts. The last two have no path:
// one is neither on a drive nor on a share, the other is too short to read.
test.each([
  [onDrive, shortcut(numbers(0x1c, 1, 0, 0x1d, 0, 0x1c), text(''), text(onDrive))],
  [
    'C:\\план.txt',
    shortcut(numbers(0x24, 1, 0, 0x24, 0, 0x26, 0x29, 0x27), text('?'), text(''), wide(''), wide('C:\\план.txt')),
  ],
  ['\\\\office\\plans\\a\\b.txt', shortcut(numbers(0x1c, 2, 0, 0, 0x1c, 0x1c + share.length), share, text('a\\b.txt'))],
  [undefined, shortcut(numbers(0x1c, 0, 0, 0, 0, 0x1c), text(''))],
  [undefined, Buffer.from('no shortcut')],
])('a shortcut leads to %s', (target, bytes) => {
  const file = join(tempFolder(), 'one.lnk')
  writeFileSync(file, bytes)
  expect(shortcutTarget(file)).toBe(target)
})
