import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderWith, writeAt } from '../../../test/support/folder-with.ts'
import { foldingFolder } from '../../../test/support/folding-folder.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { changedSince, copyWhole, deleteUnchanged, fromNowOn } from './whole-folders.ts'

vi.mock('node:fs/promises', async original => {
  const real = await original<typeof import('node:fs/promises')>()
  return { ...real, cp: vi.fn(real.cp) }
})

const folding = foldingFolder()

test('what is written in a folder while it is copied comes along', async () => {
  const [from, to] = [join(tempFolder(), 'from'), join(tempFolder(), 'to')]
  mkdirSync(join(from, 'docs'), { recursive: true })
  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(from, name), 'old')
  const copy = vi.mocked(cp).getMockImplementation()!
  vi.mocked(cp).mockImplementationOnce(async (...args) => {
    await copy(...args)
    writeFileSync(join(from, 'a.txt'), 'edited')
    writeFileSync(join(from, 'docs', 'new.txt'), 'new')
  })
  await copyWhole(from, to)
  expect(readdirSync(to, { recursive: true }).sort()).toEqual(['a.txt', 'b.txt', 'docs', 'docs/new.txt'])
  expect(readFileSync(join(to, 'a.txt'), 'utf8')).toBe('edited')
})

test.skipIf(process.platform === 'win32')(
  'a pipe, which holds nothing, and a link that leads nowhere end no copy',
  async () => {
    const [from, to] = [folderWith('from', { 'a.txt': 'a', 'run/b.txt': 'b' }), join(tempFolder(), 'to')]
    execFileSync('mkfifo', [join(from, 'run', 'pipe')])
    symlinkSync('nowhere', join(from, 'link'))
    await copyWhole(from, to)
    expect(readdirSync(to, { recursive: true }).sort()).toEqual(['a.txt', 'link', 'run', 'run/b.txt'])
  },
)

test('a drive that takes two files for one gets neither, so that the original is not deleted after it', async context => {
  const from = join(tempFolder(), 'from')
  mkdirSync(from)
  for (const name of ['Read.me', 'read.me']) writeFileSync(join(from, name), name)
  if (!folding || readdirSync(from).length === 1) return context.skip()
  const target = join(folding, 'to')
  await expect(copyWhole(from, target)).rejects.toThrow("that drive can't hold")
  expect(existsSync(target)).toBe(false)
})

test('what somebody writes while a copy is looked through and deleted is found, and stays', async () => {
  const folder = folderWith('copy', { 'a.txt': 'a', '.quarnignore': 'x/' })
  for (const name of ['b.txt', 'c.txt']) writeAt(join(folder, 'docs', name), name)
  const since = await fromNowOn()
  expect(await changedSince(folder, since)).toEqual([])
  const written = join(folder, 'docs/b.txt')
  writeFileSync(written, 'b, and more')
  expect(await changedSince(folder, since)).toEqual([written])
  expect(await deleteUnchanged(folder, since)).toEqual([written])
  expect(readdirSync(folder, { recursive: true })).toEqual(['docs', 'docs/b.txt'])
})
