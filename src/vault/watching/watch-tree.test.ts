/*
 * Runs `watchTree` on real temporary folders and checks which paths it tells. A test lays out
 * files, starts a watch, mostly through `watched`, changes something and polls the set of heard
 * paths with `until`, since changes arrive some time after they are made. `open` holds the watch
 * of the running test and the hook after it closes that one, so a test should start no second.
 * Three tests run on Linux alone, as they count inotify watches or overfill its queue.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import type { TreeWatch } from './watch-tree.ts'
import { watchTree } from './watch-tree.ts'

let open: TreeWatch | undefined
afterEach(() => open?.close())

/**
 * The set folds repeated reports into one: tests can say which paths were heard, not how often. An
 * `undefined` in it means that the watch lost track.
 */
function watched(root: string, platform?: NodeJS.Platform) {
  const heard = new Set<string | undefined>()
  open = watchTree(
    root,
    (name, isTop) => isTop && name === 'node_modules',
    path => heard.add(path),
    platform,
  )
  return heard
}

/**
 * Gives up after 20 seconds without throwing, so an expectation has to follow. The condition runs
 * again on each pass, which some tests use to repeat a write.
 */
async function until(condition: () => boolean): Promise<void> {
  for (const end = Date.now() + 20_000; !condition() && Date.now() < end; )
    await new Promise(resolve => setTimeout(resolve, 20))
}

/** What was made a moment before the watch began counts as changed. */
function madeBefore(): Promise<void> {
  // The first look goes back 20 ms before its start. With files made at 1000 and a watch begun at
  // 1050, it asks for changes since 1030 and leaves them out.
  return new Promise(resolve => setTimeout(resolve, 50))
}

/**
 * Linux lists each watch of a descriptor on a line that begins with "inotify". The sum is that of
 * the whole process, so tests compare it with an earlier one.
 */
function inotifyWatches(): number {
  const of = (fd: string) => {
    try {
      return readFileSync(`/proc/self/fdinfo/${fd}`, 'utf8').match(/^inotify/gm)?.length ?? 0
    } catch {
      // A descriptor may be closed by now, such as the one that read the folder list.
      return 0
    }
  }
  return readdirSync('/proc/self/fdinfo').reduce((sum, fd) => sum + of(fd), 0)
}

test('every change below a folder is heard, also in folders made just before and after a file was replaced', async () => {
  const root = tempFolder()
  mkdirSync(join(root, 'src'))
  writeFileSync(join(root, 'src', 'a.txt'), '1')
  writeFileSync(join(root, 'b.txt'), '1')
  const heard = watched(root)
  const hears = async (...paths: string[]) => {
    await until(() => paths.every(path => heard.has(path)))
    expect([...heard]).toEqual(expect.arrayContaining(paths))
    heard.clear()
  }
  // The files above are so new that the first look may tell them; that is let pass and dropped.
  await new Promise(resolve => setTimeout(resolve, 300))
  heard.clear()

  // Both folders and the file can exist before `new` is watched, so the file is found by looking
  // through the new folder, not by an event.
  mkdirSync(join(root, 'new', 'deep'), { recursive: true })
  writeFileSync(join(root, 'new', 'deep', 'c.txt'), '1')
  await hears('new/deep/c.txt')
  writeFileSync(join(root, 'src', 'a.tmp'), '2')
  renameSync(join(root, 'src', 'a.tmp'), join(root, 'src', 'a.txt'))
  await hears('src/a.txt')
  // Late events of the renaming would otherwise pass for the next write.
  await new Promise(resolve => setTimeout(resolve, 200))
  heard.clear()
  writeFileSync(join(root, 'src', 'a.txt'), '3 longer')
  await hears('src/a.txt')
  writeFileSync(join(root, 'notes~'), '1')
  writeFileSync(join(root, '.a.swp'), '1')
  await hears('notes~', '.a.swp')
  rmSync(join(root, 'b.txt'))
  rmSync(join(root, 'new'), { recursive: true })
  await hears('b.txt', 'new/deep/c.txt')
})

test.runIf(process.platform === 'linux')('a folder that is skipped costs no watch and is not heard', async () => {
  const root = tempFolder()
  for (const name of ['node_modules', 'src/node_modules']) {
    for (let i = 0; i < 30; i++) mkdirSync(join(root, name, `d${i}`), { recursive: true })
  }
  await madeBefore()
  const before = inotifyWatches()
  const heard = watched(root)
  await until(() => inotifyWatches() - before >= 33)
  await new Promise(resolve => setTimeout(resolve, 100))
  // The topmost folder, `src`, `src/node_modules` and its 30 folders make 33. The wait before
  // gives surplus watches time to show.
  expect(inotifyWatches() - before).toBe(33)
  writeFileSync(join(root, 'node_modules', 'd1', 'x'), '')
  writeFileSync(join(root, 'src', 'node_modules', 'd1', 'x'), '')
  await until(() => heard.size > 0)
  expect([...heard]).toEqual(['src/node_modules/d1/x'])
})

test.runIf(process.platform === 'linux')(
  'where more changed at once than the system keeps, that is told, and what was made then is heard from then on',
  async () => {
    const root = tempFolder()
    const heard = watched(root)
    await new Promise(resolve => setTimeout(resolve, 100))
    // This process stands still until another one is done.
    const write = `const fs = require('fs')
      for (let at = 0; at < 12000; at++) fs.writeFileSync('f' + at, 'x')
      fs.mkdirSync('late')`
    // Each file is both created and written, so 12,000 of them make some 24,000 changes, more than
    // the 16,384 kept. `late` comes last, when the queue is already full.
    execFileSync(process.execPath, ['-e', write], { cwd: root })
    await until(() => heard.has(undefined))
    expect(heard).toContain(undefined)
    await until(() => {
      // Written anew on each pass, as the second look may not have reached `late` yet.
      writeFileSync(join(root, 'late', 'a.txt'), '')
      return heard.has('late/a.txt')
    })
    expect(heard).toContain('late/a.txt')
  },
)

test('a file changed while the first look still runs is heard, those before it are not', async () => {
  const root = tempFolder()
  for (let i = 0; i < 2000; i++) writeFileSync(join(root, `f${i}`), '')
  await madeBefore()
  const heard = watched(root)
  // The topmost folder is watched before `watchTree` returns, while its entries are still unread.
  writeFileSync(join(root, 'f1999'), 'changed')
  await until(() => heard.size > 0)
  await new Promise(resolve => setTimeout(resolve, 200))
  expect([...heard]).toEqual(['f1999'])
})

test('what is deleted, or moved in, while the first look still runs is heard as a change of its folder', async () => {
  const root = tempFolder()
  mkdirSync(join(root, 'a/b'), { recursive: true })
  mkdirSync(join(root, 'c'))
  for (const path of ['a/b/old', 'c/old']) writeFileSync(join(root, path), '')
  await madeBefore()
  const heard = watched(root)
  // Only the topmost folder is watched so far. The deletion shows in the change time of `a/b`, the
  // move in that of `a`, and `c` is heard leaving.
  rmSync(join(root, 'a/b/old'))
  renameSync(join(root, 'c'), join(root, 'a/c'))
  await until(() => heard.has('a/b') && heard.has('a'))
  expect([...heard]).toEqual(expect.arrayContaining(['a', 'a/b', 'c']))
})

test('the watch of systems that have one for whole trees tells the same paths', async () => {
  const root = tempFolder()
  mkdirSync(join(root, 'src'))
  mkdirSync(join(root, 'node_modules'))
  // Takes the branch with one recursive watch, whatever system the test runs on.
  const heard = watched(root, 'darwin')
  // It may take a moment until it hears anything.
  await until(() => {
    writeFileSync(join(root, 'src', 'a.txt'), '')
    return heard.has('src/a.txt')
  })
  writeFileSync(join(root, 'node_modules', 'x'), '')
  writeFileSync(join(root, 'src', 'b.txt'), '')
  await until(() => heard.has('src/b.txt'))
  // An `undefined` passes this filter too, so losing track also fails the test.
  expect([...heard].filter(path => !path?.startsWith('src'))).toEqual([])
  expect([...heard]).toEqual(expect.arrayContaining(['src/a.txt', 'src/b.txt']))
})

test.runIf(process.platform === 'linux')(
  'a bounded watch leaves watches to others, and hears its own folder',
  async () => {
    const root = tempFolder()
    for (let i = 0; i < 30; i++) mkdirSync(join(root, `d${i}`))
    await madeBefore()
    const before = inotifyWatches()
    const heard = new Set<string | undefined>()
    const skip = () => false
    open = watchTree(root, skip, path => heard.add(path), 'linux', 5)
    await new Promise(resolve => setTimeout(resolve, 200))
    // The topmost folder counts as well, so four of the 30 below it are watched.
    expect(inotifyWatches() - before).toBe(5)
    writeFileSync(join(root, 'a.txt'), '')
    await until(() => heard.has('a.txt'))
    expect([...heard]).toEqual(['a.txt'])
  },
)
