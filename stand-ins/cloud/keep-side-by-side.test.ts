/*
 * Merges two saves that come from one base, where each side has its own record of open clashes,
 * and checks which clashes the merged record still lists. The saves are built by hand in a
 * temporary store. keepSideBySide puts the joined record into the edits of the merge, and the test
 * reads it back from there.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { openStore } from '../store/database.ts'
import { EMPTY_LIST, editList, fileAt } from '../store/file-lists.ts'
import { newId } from '../store/hashes.ts'
import { mergeSaves } from '../store/merge-saves.ts'
import { dropPieces, keepBytes, readPiece } from '../store/pieces.ts'
import { makeSave } from '../store/saves.ts'
import { keepSideBySide } from './keep-side-by-side.ts'

const RECORD = '.velloran/superposed'

test('of files that clashed in one merge, only the one that somebody settled counts as settled', () => {
  const store = openStore(join(tempFolder('store'), 'store.db'))
  const branch = newId()
  const ids = new Map<string, string>()
  const save = (parents: string[], files: Record<string, string>) => {
    const entries = Object.entries(files).map(([path, text]) => {
      // A path keeps its file id through all three saves, so they hold versions of one file and
      // not three files.
      const id = ids.get(path) ?? newId()
      ids.set(path, id)
      return [path, { id, hash: keepBytes(store, Buffer.from(text)), size: text.length }] as const
    })
    return makeSave(store, {
      parents,
      branch,
      files: editList(store, EMPTY_LIST, new Map(entries)),
      links: [],
      metadata: [['created-by', 'Ann']],
    })
  }
  const clash = (against: string) => {
    // Each clash made here has the same key, b1|ben, so the key alone can't tell which file was
    // settled.
    const versions = [{ by: 'ben', save: 'b1', at: '.velloran/versions/one', against }]
    return { kept: { by: 'ann', save: against }, versions }
  }
  const open = (...paths: string[]) => Object.fromEntries(paths.map(path => [path, clash('a1')]))
  const record = (paths: object, settled: string[] = []) => JSON.stringify({ v: 1, paths, settled })

  // Whoever writes a record may put anything there.
  const damaged = { 'w.txt': null }
  const base = save([], { 'w.txt': 'old', 'z.txt': 'old', [RECORD]: record({ ...open('x.txt', 'y.txt'), ...damaged }) })
  const settled = save([base.id], { 'w.txt': 'one', 'z.txt': 'one', [RECORD]: record(open('y.txt'), ['b1|ben']) })
  const other = save([base.id], {
    'w.txt': 'old',
    'z.txt': 'two',
    [RECORD]: record({ ...open('x.txt', 'y.txt'), 'of-a-later-merge.txt': clash('a2') }),
  })
  // Either side may be the pushed one, with the same result. x.txt goes: the base lists it, and
  // the settled side has its key but no longer lists the path. y.txt stays, as that side still
  // lists it. The later clash stays, as its a2 is unknown there. z.txt is new, changed to one and
  // to two.
  for (const [mine, theirs] of [[settled, other] as const, [other, settled] as const]) {
    const merge = mergeSaves(store, mine, theirs)
    keepSideBySide(store, merge)
    const { hash } = merge.merged.edits.get(RECORD)!
    const { paths } = JSON.parse(String(readPiece(store, hash))) as { paths: object }
    expect(Object.keys(paths).sort()).toEqual(['of-a-later-merge.txt', 'y.txt', 'z.txt'])
  }
  // One that the disk has lost would end every clash.
  dropPieces(store, [fileAt(store, other.files, RECORD)!.hash])
  expect(() => keepSideBySide(store, mergeSaves(store, settled, other))).toThrow('is damaged')
})
