/*
 * Real folders are made on disk and then browsed, mapped and watched, so the order of names, what
 * is left out and failing reads come from the file system itself. The browsing and map tests
 * compare whole answers with known contents. The watch test depends on its order: the setup must
 * settle before files are written, and the watch must end before the last write.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { eventList } from '../../base/event-list.ts'
import { browseTree, type TreeNode } from './browse-tree.ts'
import { browseDir } from './list-dir.ts'
import { unwatchDir, watchDir } from './watch-dir.ts'

test('a folder is browsed by base letters, folders first, up to the page size', async () => {
  const root = tempFolder()
  for (const name of ['b', 'A', '\u00e4c']) mkdirSync(join(root, name))
  for (const name of ['z.txt', 'C.txt']) writeFileSync(join(root, name), '12')
  // A link's entry is neither a directory nor a file, so it is missing from the names below and
  // the total stays at 3 folders + 2 files = 5.
  symlinkSync(join(root, 'b'), join(root, 'link'))

  const whole = await browseDir(root)
  expect(whole.entries.map(entry => entry.name)).toEqual(['A', '\u00e4c', 'b', 'C.txt', 'z.txt'])
  expect(whole.entries[3]).toEqual({
    name: 'C.txt',
    path: join(root, 'C.txt'),
    isDir: false,
    size: 2,
    mtime: expect.any(Number),
  })
  expect(whole).toMatchObject({ total: 5, truncated: false })
  expect(await browseDir(root, 2)).toMatchObject({ total: 5, truncated: true, entries: [{ name: 'A' }, {}] })
  // A folder that can't be read gives an empty page with the message, not a rejected promise.
  expect(await browseDir(join(root, 'gone'))).toMatchObject({ total: 0, error: expect.stringContaining('ENOENT') })
})

test('the map of a disk shows the fullest folders, dealt out in rings, and no hidden ones', async () => {
  const root = tempFolder()
  const make = (path: string) => mkdirSync(join(root, path), { recursive: true })
  for (let i = 0; i < 30; i++) make(`f${String(i).padStart(2, '0')}`)
  for (let i = 0; i < 40; i++) make(`f29/inner${i}`)
  make('.hidden/a')
  make('$bin')

  const one = await browseTree(root, 1, 8)
  // There are 30 visible folders, more than the 16 a folder may keep, so they are ranked by the
  // folders inside: f29 has 40 and leads. The others tie at 0 and keep their order by name, and
  // the first ring has room for 8.
  expect(one.children.map(child => child.name)).toEqual(['f29', 'f00', 'f01', 'f02', 'f03', 'f04', 'f05', 'f06'])
  const deep = await browseTree(root, 3, 8)
  expect(deep).toMatchObject({ name: root, path: `${root}/` })
  // The second ring has room for 9 * 8 = 72, but one folder gives at most 16 of its 40 children.
  expect(deep.children[0]!.children).toHaveLength(16)
  expect((await browseTree('/', 1)).name).toBe('/')
  const count = (node: TreeNode): number => node.children.reduce((sum, child) => sum + count(child), 1)
  // A depth over 6 switches to the limit of 800 nodes, which counts the root, as `count` does.
  expect(count(await browseTree('/', 24, 16))).toBeLessThanOrEqual(800)
})

test('a watch tells changed folders in batches, nothing of what programs keep, and ends with its page', async () => {
  const root = tempFolder()
  for (const name of ['a', 'deep/Node_Modules/x', '.quarn']) mkdirSync(join(root, name), { recursive: true })
  const told: { id: number; dirs: string[] }[] = []
  const gone = eventList()
  const person = { tell: (_: unknown, change: never) => told.push(change), whenGone: gone.on }
  const id = watchDir(root, person as never)!
  await new Promise(resolve => setTimeout(resolve, 400))
  // Emptied in place, because `tell` keeps pushing to this same array; what was told about the
  // setup must not count below.
  told.length = 0

  writeFileSync(join(root, 'deep/Node_Modules/x/1'), '')
  writeFileSync(join(root, '.quarn/1'), '')
  writeFileSync(join(root, 'a/1'), '')
  writeFileSync(join(root, 'a/2'), '')
  // Two files written in `a` arrive as one batch that names the folder once, and the writes under
  // `Node_Modules` and `.quarn` add nothing.
  await vi.waitFor(() => expect(told).toEqual([{ id, dirs: [join(root, 'a')] }]), 5000)

  unwatchDir(watchDir(root, person as never))
  // The second watch took its listener along when it ended, so only the first is left for
  // `gone.tell()` to end.
  expect(gone.size).toBe(1)
  gone.tell()
  writeFileSync(join(root, 'a/3'), '')
  await new Promise(resolve => setTimeout(resolve, 400))
  expect(told).toHaveLength(1)
  unwatchDir(id)
  rmSync(join(root, 'a'), { recursive: true })
  expect([watchDir(undefined, person as never), watchDir(join(root, 'a'), person as never)]).toEqual([null, null])
})
