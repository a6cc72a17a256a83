import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { withHeldFileLock } from '../../base/file-lock.ts'
import { holdingCopy, inTurn } from './holding-copy.ts'
import { renewRuntime, runtimeOf } from './runtime.ts'

test('a step waits for whoever has the copy, here or in another process', async () => {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  const done: string[] = []
  const step = (name: string) => async () => {
    await wait(20)
    return { count: done.push(name) }
  }
  let end = () => {}
  const ended = new Promise<void>(resolve => void (end = resolve))
  const saving = withHeldFileLock(
    join(root, '.quarn/velloran-save'),
    () => ended.then(() => done.push('another process')),
    0,
  )
  expect(await holdingCopy(root, step('at once'), 0)).toBe(undefined)
  end()
  await Promise.all([holdingCopy(root, step('first')), holdingCopy(root, step('second'))])
  await saving
  expect(done).toEqual(['another process', 'first', 'second'])
  const failing = holdingCopy(root, async () => {
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  expect(runtimeOf(root).busy).toBe(false)
  expect(await holdingCopy(root, step('after it'))).toEqual({ count: 4 })
  const again = withHeldFileLock(join(root, '.quarn/velloran-save'), () => wait(500), 0)
  expect(await holdingCopy(root, step('beside it'), 0)).toBe(undefined)
  await again
})

test('of two operations that ask at once for the same project one has it first', async () => {
  const done: string[] = []
  const take = (name: string, waitMs: number) =>
    inTurn(
      '/project',
      async () => {
        done.push(name)
        await wait(1)
        done.push(name)
      },
      waitMs,
    )
  expect(await Promise.all([take('a', 0), take('b', 0)])).toEqual([undefined, 'busy'])
  await Promise.all(['c', 'd', 'e'].map(name => take(name, 5000)))
  expect(done).toEqual(['a', 'a', 'c', 'c', 'd', 'd', 'e', 'e'])
})

test('a project that is renewed while it is at work stays taken', async () => {
  await inTurn('/renewed', async () => {
    renewRuntime('/renewed')
    expect(await inTurn('/renewed', async () => 'had', 0)).toBe('busy')
  })
})
