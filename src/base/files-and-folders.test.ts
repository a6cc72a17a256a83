/*
 * Tries the guards around reading and trusting files on real pipes, files and folders made in
 * temporary places, as they depend on what the system reports.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, chownSync, mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { isOnlyOurs, readRegularFile } from './files-and-folders.ts'
import { readJsonOr } from './json-file.ts'

test.skipIf(process.platform === 'win32')('a pipe under the name of a file is not waited for', () => {
  const pipe = join(tempFolder(), '.quarnignore')
  execFileSync('mkfifo', [pipe])
  expect(() => readRegularFile(pipe)).toThrow('is not a file')
  expect(readJsonOr(pipe, 'none')).toBe('none')
})

test('a file of ours that somebody made to be huge is not read', () => {
  const file = join(tempFolder(), '.quarnignore')
  writeFileSync(file, '')
  // Grows the empty file to 2 GiB without writing any data. The size is compared with the 256 MiB
  // limit before anything is read.
  truncateSync(file, 2 ** 31)
  expect(() => readRegularFile(file)).toThrow('too large')
})

test.skipIf(process.platform === 'win32')('a place where others may put a program is not only ours', () => {
  const folder = join(tempFolder('ours'), 'bin')
  // The folder is not made yet: what can't be examined counts as not ours.
  expect(isOnlyOurs(folder)).toBe(false)
  // Nobody can look there.
  expect(isOnlyOurs('/dev/null/bin')).toBe(false)
  mkdirSync(folder)
  // 0o757 differs from 0o755 by the write bit for others, 0o002, which alone turns the answer.
  for (const [mode, ours] of [
    [0o755, true],
    [0o757, false],
    [0o700, true],
  ] as const) {
    // Set by chmod, as the umask would take bits from a mode given to mkdir.
    chmodSync(folder, mode)
    expect(isOnlyOurs(folder), mode.toString(8)).toBe(ours)
  }
  // Only the system's own user can give a folder away.
  if (process.getuid?.() !== 0) return
  // The mode is 0o700 by now, so only the foreign owner can make the answer false.
  chownSync(folder, 12_345, 12_345)
  expect(isOnlyOurs(folder)).toBe(false)
})
