import { type FSWatcher, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { quietTimeNow, takeChanges } from '../copy/saves/quiet-time.ts'
import { resetForTests as forgetNews, onTreeChanged } from '../engine/tree-changes.ts'
import { resetForTests, startWatcher, stopWatcher } from './folder-watch.ts'
import { isFollowed } from './retry-pushes.ts'

/** Those that the system gave. */
const given = vi.hoisted((): FSWatcher[] => [])
vi.mock('node:fs', async original => {
  const real = await original<typeof import('node:fs')>()
  const watch = (folder: string, ...others: never[]) => {
    if (folder.endsWith('/unwatched')) throw Object.assign(new Error('no watch is left'), { code: 'ENOSPC' })
    const watcher = (real.watch as (folder: string, ...others: never[]) => FSWatcher)(folder, ...others)
    given.push(watcher)
    return watcher
  }
  return { ...real, watch }
})

let path: string

beforeEach(async () => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  path = tempFolder()
  writeFileSync(join(path, '.quarnignore'), 'build/\n*.log\n*.tmp\n')
  for (const folder of ['build', 'release', 'src', 'node_modules', 'src/node_modules']) mkdirSync(join(path, folder))
  // What was made a moment before the watch began counts as changed.
  await new Promise(done => setTimeout(done, 50))
})
afterEach(() => {
  resetForTests()
  forgetNews()
  vi.useRealTimers()
})

const settled = () => new Promise(done => setTimeout(done, 400))

/** Whoever asked before the watch began is told once, for all that nobody heard. */
async function begun(told: ReturnType<typeof vi.fn>): Promise<void> {
  await vi.waitFor(() => expect(told.mock.calls).toEqual([[path, 'folder']]), 120_000)
  told.mockClear()
}

test('what a person changes waits for its save, what tools leave does not', async () => {
  const told = vi.fn()
  const off = onTreeChanged(told)
  startWatcher({ path, autoVersion: true, idleMs: 5 })
  startWatcher({ path, autoVersion: false })
  await begun(told)
  for (const name of ['debug.log', 'src/x.tmp', 'node_modules/a', 'build/a', 'release/a', 'src/node_modules/a'])
    writeFileSync(join(path, name), '')
  await vi.waitFor(() => expect(quietTimeNow(path).waiting).toBeGreaterThan(0), 6_000)
  await settled()
  expect(takeChanges(path).names.sort()).toEqual(['release/a', 'src/node_modules/a'])
  await vi.waitFor(() => expect(told.mock.calls).toEqual([[path, 'folder']]), 6_000)
  off()
})

test('where the system had no watch left for a folder, each save reads the whole project', async () => {
  mkdirSync(join(path, 'unwatched'))
  startWatcher({ path, autoVersion: true })
  await vi.waitFor(() => expect(takeChanges(path).overflow).toBe('watch'), 6_000)
  writeFileSync(join(path, 'a.txt'), '')
  await vi.waitFor(() => expect(takeChanges(path).overflow).toBe('watch'), 6_000)
})

test('what changes where nothing is heard is found after a while', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  mkdirSync(join(path, 'unwatched'))
  startWatcher({ path, autoVersion: true })
  await vi.waitFor(() => expect(takeChanges(path).overflow).toBe('watch'), 6_000)
  writeFileSync(join(path, 'unwatched/a.txt'), '')
  await settled()
  expect(takeChanges(path).overflow).toBe(undefined)
  vi.advanceTimersByTime(300_000)
  await vi.waitFor(() => expect(takeChanges(path).overflow).toBe('watch'), 6_000)
})

test('a project whose saves are made by hand only tells that its files changed, until it is watched no more', async () => {
  const told = vi.fn()
  const off = onTreeChanged(told)
  startWatcher({ path, autoVersion: false, idleMs: 5 })
  expect([quietTimeNow(path).idleMs, isFollowed(path)]).toEqual([15_000, true])
  await begun(told)
  writeFileSync(join(path, 'a.txt'), '')
  await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(1), 6_000)
  expect(quietTimeNow(path).waiting).toBe(0)
  stopWatcher(path)
  writeFileSync(join(path, 'b.txt'), '')
  await settled()
  await settled()
  expect(told).toHaveBeenCalledTimes(1)
  off()
})

test.each([
  ['after a while', 5000],
  ['at once, with all that the system knew it by', 0],
])('a folder whose drive went away and came back %s is heard again', async (_when, awayMs) => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  const told = vi.fn()
  const off = onTreeChanged(told)
  startWatcher({ path, autoVersion: false })
  await settled()
  renameSync(path, `${path}-away`)
  vi.advanceTimersByTime(awayMs)
  await settled()
  for (const watcher of given.splice(0)) watcher.close()
  told.mockClear()
  if (awayMs > 0) mkdirSync(path)
  else renameSync(`${path}-away`, path)
  await vi.waitFor(
    () => {
      vi.advanceTimersByTime(5000)
      writeFileSync(join(path, 'a.txt'), String(Math.random()))
      expect(told).toHaveBeenCalled()
    },
    { timeout: 6_000, interval: 1000 },
  )
  off()
})
