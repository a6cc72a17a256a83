import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { zipped } from '../../test/support/zip.ts'
import { extractZip, MAX_ENTRIES, zipEntries } from './ui-zip.ts'

test('a bundle is unpacked with its folders', async () => {
  const folder = join(tempFolder('zip'), 'ui')
  const zip = zipped([
    { name: 'app/' },
    { name: 'app/' },
    { name: 'app\\index.html', text: 'hello'.repeat(100) },
    { name: '..notes', text: 'plain', stored: true },
    { name: 'empty.txt' },
  ])
  expect(await extractZip(zip, folder)).toEqual({ files: 3, bytes: 505 })
  expect(readFileSync(join(folder, 'app/index.html'), 'utf8')).toBe('hello'.repeat(100))
  expect(readdirSync(folder).sort()).toEqual(['..notes', 'app', 'empty.txt'])
})

test.each([
  [{ name: '../x' }, 'an entry outside the bundle (../x)'],
  [{ name: 'app\\..\\..\\x' }, 'an entry outside the bundle (app/../../x)'],
  [{ name: 'a//b' }, 'an entry outside the bundle (a//b)'],
  [{ name: '/etc/x' }, 'an entry at an absolute path (/etc/x)'],
  [{ name: 'C:/x' }, 'an entry named "C:/x" (a colon or a control character)'],
  [{ name: '' }, 'an entry with no name'],
  [{ name: 'x', flags: 1 }, 'x: encrypted'],
  [{ name: 'x', method: 12 }, 'x: compression method 12'],
  [{ name: 'FIRST' }, 'FIRST twice (or in two cases)'],
  [{ name: 'x', size: 513 * 1024 * 1024 }, 'more than 536870912 bytes unpacked'],
])('an entry like %j is refused before anything is written', async (entry, problem) => {
  const folder = join(tempFolder('zip'), 'ui')
  await expect(extractZip(zipped([{ name: 'first' }, entry]), folder)).rejects.toThrow(problem)
  expect(existsSync(folder)).toBe(false)
})

test.each([
  [{ text: 'abc', size: 4 }, 'x: 3 bytes where its directory says 4'],
  [{ text: 'a'.repeat(100_000), size: 10 }, /./],
  [{ text: 'abc', crc: 1 }, 'x: its CRC does not match'],
])('content unlike what %j says is refused', async (entry, problem) => {
  await expect(extractZip(zipped([{ name: 'x', ...entry }]), join(tempFolder('zip'), 'ui'))).rejects.toThrow(problem)
})

test.each([
  [Buffer.from('PK'), 'not a zip (no end of its directory)'],
  [zipped([], { comment: Buffer.alloc(65_536) }), 'not a zip (no end of its directory)'],
  [zipped([], { count: 0xffff }), 'a zip64 bundle, which the UI never is'],
  [zipped([], { count: MAX_ENTRIES + 1 }), '20001 entries, past 20000'],
  [zipped([{ name: 'x' }], { count: 2 }), 'entry 1: not a directory record'],
  [zipped([{ name: 'x' }]).subarray(1), /./],
])('a file that is no whole bundle is refused: %#', (zip, problem) => {
  expect(() => zipEntries(zip)).toThrow(problem)
})
