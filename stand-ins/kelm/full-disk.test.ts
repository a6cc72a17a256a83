import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { engineCopy } from '../../test/support/engine.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'

const disk = tempFolder('small-disk')
const isMounted = mounted()
afterAll(() => isMounted && void execFileSync('umount', ['--lazy', disk]))

/** Only an administrator can make a small disk. */
function mounted(): boolean {
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=24m', 'tmpfs', disk], { stdio: 'ignore' })
    return true
  } catch {
    return false
  }
}

/** Leaves this much of the disk free. */
function fill(leaving: number): void {
  const { bavail, bsize } = statfsSync(disk)
  writeFileSync(join(disk, 'filling'), Buffer.alloc(bavail * bsize - leaving))
}

test.skipIf(!isMounted)('a full disk is named, and nothing is lost or half done', async () => {
  mkdirSync(join(disk, 'copy'))
  const copy = engineCopy(join(disk, 'copy'))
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
  rmSync(join(disk, 'filling'))
  fill(0)
  expect((await copy.run('status')).out).toBe(before)
  expect((await copy.run('stage', '.')).out).toContain('[Error] no space left on this disk')

  rmSync(join(disk, 'filling'))
  rmSync(join(copy.root, 'new.bin'))
  expect((await copy.run('branch', 'switch', 'large')).status).toBe(0)
  expect([copy.names(), copy.read('a.txt')]).toEqual([['a.txt', 'large.bin'], 'changed'])
})
