/*
 * Builds a small tree with links out of it, then checks what `removeWhole` leaves on the disk.
 */
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { removeWhole } from './remove-whole.ts'

test('a tree goes with all that is in it, and nothing of what its links lead to', async () => {
  const folder = tempFolder()
  mkdirSync(join(folder, 'kept'))
  writeFileSync(join(folder, 'kept/a'), '')
  mkdirSync(join(folder, 'tree/deep'), { recursive: true })
  writeFileSync(join(folder, 'tree/deep/b'), '')
  // Listed as a link and not as a folder, so it is unlinked and never entered.
  symlinkSync(join(folder, 'kept'), join(folder, 'tree/link'))
  symlinkSync(join(folder, 'kept'), join(folder, 'link'))
  await removeWhole(join(folder, 'tree'))
  await removeWhole(join(folder, 'link'))
  // Nothing lies here: the failed `lstat` is caught, and `force` lets `rm` pass.
  await removeWhole(join(folder, 'nothing'))
  expect(readdirSync(folder)).toEqual(['kept'])
  expect(existsSync(join(folder, 'kept/a'))).toBe(true)
})
