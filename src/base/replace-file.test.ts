import {
  chmodSync,
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { dropLeftTemporaries, replaceFile, replaceOrOverwrite } from './replace-file.ts'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, writeFileSync: vi.fn(fs.writeFileSync), renameSync: vi.fn(fs.renameSync) }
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
  ['ENOSPC', 'old', false],
  ['EACCES', 'new', false],
  ['EACCES', 'old', true],
])('after %s for the new file beside it, the file holds the %s text (behind a link: %s)', (code, held, isLink) => {
  const file = join(tempFolder(), 'pins.json')
  if (isLink) symlinkSync(join(tempFolder(), 'precious'), file)
  writeFileSync(file, 'old')
  vi.mocked(writeFileSync).mockImplementationOnce(() => {
    throw Object.assign(new Error(code), { code })
  })
  try {
    replaceOrOverwrite(file, 'new')
  } catch {}
  expect(readFileSync(file, 'utf8')).toBe(held)
})

test.each([
  ['', 'new'],
  ['and is open elsewhere', 'old'],
])('a file that may only be read is replaced where the system refuses that, unless it %s', (held, text) => {
  const file = join(tempFolder(), 'notes.txt')
  writeFileSync(file, 'old')
  chmodSync(file, 0o444)
  const rename = vi.mocked(renameSync).getMockImplementation()!
  vi.mocked(renameSync).mockImplementation((from, to) => {
    if (held || !(statSync(to).mode & 0o200)) throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
    rename(from, to)
  })
  try {
    replaceFile(file, 'new')
  } catch {}
  vi.mocked(renameSync).mockImplementation(rename)
  expect([readFileSync(file, 'utf8'), (statSync(file).mode & 0o200) === 0]).toEqual([text, text === 'old'])
})

test('what a killed process was writing goes, and nothing of one that still writes', () => {
  const folder = tempFolder()
  const names = ['a', 'a.999999999.tmp', 'a.999999999.0a1b.tmp', `a.${process.pid}.tmp`, 'own.tmp']
  for (const name of names) writeFileSync(join(folder, name), 'secret')
  dropLeftTemporaries(folder)
  expect(readdirSync(folder).sort()).toEqual(['a', `a.${process.pid}.tmp`, 'own.tmp'])
})
