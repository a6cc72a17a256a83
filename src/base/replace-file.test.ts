import { closeSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { replaceFile, replaceOrOverwrite } from './replace-file.ts'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, writeFileSync: vi.fn(fs.writeFileSync) }
})

test('whoever reads a file while it is replaced goes on in the old one', () => {
  const file = join(tempFolder(), 'list.json')
  writeFileSync(file, 'old')
  const reader = openSync(file, 'r')
  replaceFile(file, 'new')
  expect([readFileSync(reader, 'utf8'), readFileSync(file, 'utf8')]).toEqual(['old', 'new'])
  closeSync(reader)
})

test.each([
  ['ENOSPC', 'old'],
  ['EACCES', 'new'],
])('after %s for the new file beside it, the file holds the %s text', (code, held) => {
  const file = join(tempFolder(), 'pins.json')
  writeFileSync(file, 'old')
  vi.mocked(writeFileSync).mockImplementationOnce(() => {
    throw Object.assign(new Error(code), { code })
  })
  try {
    replaceOrOverwrite(file, 'new')
  } catch {}
  expect(readFileSync(file, 'utf8')).toBe(held)
})
