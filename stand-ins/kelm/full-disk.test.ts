import { randomBytes } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { engineCopy } from '../../test/support/engine.ts'
import { smallDisk } from '../../test/support/small-disk.ts'

const disk = smallDisk('24m')

test.runIf(disk)('a full disk is named, and nothing is lost or half done', async () => {
  const { folder, fill, empty } = disk!
  mkdirSync(join(folder, 'copy'))
  const copy = engineCopy(join(folder, 'copy'))
  await copy.run('repository', 'create', 'velloran://127.0.0.1:9/full')
  await copy.save('one', { 'a.txt': 'a', 'gone.txt': 'only here' })
  await copy.run('branch', 'create', 'large')
  await copy.run('branch', 'switch', 'large')
  writeFileSync(join(copy.root, 'large.bin'), randomBytes(3_000_000))
  await copy.save('two', { 'a.txt': 'changed', 'gone.txt': null })
  await copy.run('branch', 'switch', 'main')
  const before = (await copy.run('status')).out

  fill(2_000_000)
  expect((await copy.run('branch', 'switch', 'large')).out).toContain('[Error] no space left on this disk')
  expect([(await copy.run('status')).out, copy.names(), copy.read('a.txt')]).toEqual([
    before,
    ['a.txt', 'gone.txt'],
    'a',
  ])
  writeFileSync(join(copy.root, 'new.bin'), randomBytes(1_500_000))
  expect((await copy.run('stage', '.', '--scan')).out).toContain('[Error] no space left on this disk')
  empty()
  fill(0)
  expect((await copy.run('status')).out).toBe(before)
  expect((await copy.run('stage', '.')).out).toContain('[Error] no space left on this disk')

  empty()
  rmSync(join(copy.root, 'new.bin'))
  expect((await copy.run('branch', 'switch', 'large')).status).toBe(0)
  expect([copy.names(), copy.read('a.txt')]).toEqual([['a.txt', 'large.bin'], 'changed'])
})
