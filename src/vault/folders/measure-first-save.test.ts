import { expect, test, vi } from 'vitest'
import { folderWith, writeAt } from '../../../test/support/folder-with.ts'
import { soFarOf } from '../turns/progress.ts'
import { measuringFirstSave } from './measure-first-save.ts'

test('a first save tells how much of what is shared its history holds, until it has ended', async () => {
  const root = folderWith('photos', { 'a.jpg': 'a'.repeat(3000), 'sub/b.jpg': 'b'.repeat(1000), 'c.tmp': 'c' })
  writeAt(`${root}/.quarnignore`, '*.tmp\n')
  writeAt(`${root}/.quarn/store`, 'x'.repeat(500))
  await measuringFirstSave(root, async () => {
    writeAt(`${root}/.quarn/store`, 'x'.repeat(1500))
    await vi.waitFor(() => expect(soFarOf(root)).toEqual({ doing: 'saving', done: 1000, total: 4000 }), 10_000)
    writeAt(`${root}/.quarn/store`, 'x'.repeat(9000))
    await vi.waitFor(() => expect(soFarOf(root)).toEqual({ doing: 'saving', done: 4000, total: 4000 }), 10_000)
  })
  expect(soFarOf(root)).toBeUndefined()
})
