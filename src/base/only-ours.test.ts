import { chmodSync } from 'node:fs'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { isOnlyOurs } from './only-ours.ts'

test.skipIf(process.platform === 'win32')('a folder in which anybody may put something is not only ours', () => {
  const folder = tempFolder()
  expect(isOnlyOurs(folder)).toBe(true)
  chmodSync(folder, 0o1777)
  expect(isOnlyOurs(folder)).toBe(false)
})
