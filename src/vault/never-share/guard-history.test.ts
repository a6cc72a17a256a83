import { chmodSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderWith, writeAt } from '../../../test/support/folder-with.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { lockEssentials } from './lock-block.ts'

test.skipIf(process.platform === 'win32').each([
  ['a folder that others may only look at', 0o755, 0o755, 0o750],
  ['a folder of a group', 0o2775, 0o2775, 0o2770],
  ['a folder that everybody writes to', 0o777, 0o777, 0o777],
])('in %s the history is for those who work on it, and never for Git', async (_, folder, before, after) => {
  const root = tempFolder('copy')
  const history = join(root, '.quarn')
  mkdirSync(history)
  chmodSync(root, folder)
  chmodSync(history, before)
  await lockEssentials(root)
  expect(statSync(history).mode & 0o7777).toBe(after)
  expect(readFileSync(join(history, '.gitignore'), 'utf8')).toBe('*\n')
})

test.each([
  ['in the project itself', '.git/index', '.quarn/id', 1],
  ['around it', '../.git/index', 'plans/.quarn/id', 1],
  ['that never had it', '.git/index', 'a.txt', 0],
])('whoever keeps a folder with Git %s hears once how its history is left out there', async (_, index, held, times) => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  const root = folderWith('plans', { '.quarn/id': 'x' })
  writeAt(join(root, index), `DIRC\0${held}\0`)
  for (const _ of [1, 2]) await lockEssentials(root)
  expect(warned.mock.calls.filter(([text]) => String(text).includes('rm -r --cached .quarn'))).toHaveLength(times)
  warned.mockRestore()
})
