/*
 * Checks with a real named pipe that reading fails at once.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { readJsonOr } from './json-file.ts'
import { readRegularFile } from './regular-file.ts'

test.skipIf(process.platform === 'win32')('a pipe under the name of a file is not waited for', () => {
  const pipe = join(tempFolder(), '.quarnignore')
  execFileSync('mkfifo', [pipe])
  // Nobody writes to this pipe: without `O_NONBLOCK` the open would block before `fstatSync` could
  // refuse it.
  expect(() => readRegularFile(pipe)).toThrow('is not a file')
  expect(readJsonOr(pipe, 'none')).toBe('none')
})
