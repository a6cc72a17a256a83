/*
 * Each test opens a store of its own in a temporary folder and checks what can be read back when
 * lists are kept in an older form, as long chains of edits, or in rows altered behind the store's
 * back. Lists are built by feeding the hash one `editList` returns into the next, then read
 * through `filesBelow`, `listText` or `readRows`.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { openDatabase, openStore } from './database.ts'
import { EMPTY_LIST, editList, filesBelow, listText, readRows } from './file-lists.ts'
import { hashOf } from './hashes.ts'
import { keepBytes, readPiece, sizeOfPieces } from './pieces.ts'

const id = 'ab'.repeat(16)
const entry = (text: string) => ({ hash: hashOf(text), id, size: text.length })

test('a store from before content was packed still opens, and goes on', () => {
  const file = join(tempFolder('store'), 'store.db')
  const text = 'as it was kept then\n'.repeat(100)
  const list = JSON.stringify([['a.txt', hashOf(text), text.length, id]])
  const older = openDatabase(file, 0)
  older.exec(`
    create table piece (hash text not null, part integer not null, bytes blob not null, primary key (hash, part));
    create table list (hash text primary key, entries text not null);
    pragma user_version = 1`)
  older.prepare('insert into piece values (?, 0, ?)').run(hashOf(text), Buffer.from(text))
  older.prepare('insert into list values (?, ?)').run(hashOf(list), list)
  // Closed before `openStore` takes the file up, so that the store starts from what is on disk.
  older.close()

  const store = openStore(file)
  expect(String(readPiece(store, hashOf(text)))).toBe(text)
  const files = editList(store, hashOf(list), [['b.txt', entry('b')]])
  expect([...filesBelow(store, files)].map(([path]) => path)).toEqual(['a.txt', 'b.txt'])
  // The size is that of the content, 2 × 2000 = 4000 bytes, whatever room the piece takes in the
  // database.
  expect(sizeOfPieces(store, [keepBytes(store, Buffer.from(text + text))])).toBe(2 * text.length)
})

test('a folder of many files costs each save only what it changed, and reads as it was', () => {
  const store = openStore(join(tempFolder('store'), 'store.db'))
  const name = (n: number) => `file ${String(n).padStart(3, '0')}`
  let files = editList(
    store,
    EMPTY_LIST,
    Array.from({ length: 500 }, (_, n) => [name(n), entry(`${n}`)]),
  )
  const texts = new Map<string, string>()
  for (let save = 0; save < 50; save++) {
    // Save 0 removes `file 000`, rewrites `file 100` and adds `new 0`. The three ranges never
    // overlap, so each list still has 500 files.
    files = editList(store, files, [
      [name(save), undefined],
      [name(save + 100), entry(`save ${save}`)],
      [`new ${save}`, entry('new')],
    ])
    // Sorted here but not where the stored text is checked, so the text itself must hold its names
    // in this order.
    texts.set(
      files,
      [...filesBelow(store, files)]
        .map(([path]) => path)
        .sort()
        .join(),
    )
  }
  const { bytes } = store.database
    .prepare<[], { bytes: number }>('select sum(length(entries)) as bytes from list')
    .get()!
  // Fifty lists written out whole would take about 50 times this text.
  expect(bytes).toBeLessThan(4 * listText(store, files).length)
  for (const [hash, paths] of texts) {
    const text = listText(store, hash)
    expect(hashOf(text)).toBe(hash)
    expect((JSON.parse(text) as [string][]).map(([name]) => name).join()).toBe(paths)
  }
})

test('a list whose edits are those of another one now is not taken for what it was', () => {
  const store = openStore(join(tempFolder('store'), 'store.db'))
  const many = Array.from({ length: 500 }, (_, n): [string, ReturnType<typeof entry>] => [`${n}`, entry(`${n}`)])
  const base = editList(store, EMPTY_LIST, many)
  const [one, two] = ['one', 'two'].map(name => editList(store, base, [[name, entry(name)]]))
  // The row of `one` keeps its hash and base but takes over the edits of `two`.
  const { changes } = store.database
    .prepare(
      'update list set (entries, size) = (select entries, size from list where hash = ?) where hash = ? and base = ?',
    )
    .run(two, one, base)
  // One changed row proves that `one` was stored as edits on `base`; otherwise the test would
  // alter nothing.
  expect(changes).toBe(1)
  // These edits would give a list with `two` in it under the hash of `one`, so reading must fail.
  expect(() => readRows(store, one!)).toThrow()
})

test('a list that somebody based on itself keeps no save waiting', () => {
  const store = openStore(join(tempFolder('store'), 'store.db'))
  const files = editList(store, EMPTY_LIST, [['a.txt', entry('a')]])
  // Following such a base from row to row would never come to an end.
  store.database.prepare('update list set base = hash').run()
  expect([...filesBelow(store, editList(store, files, [['b.txt', entry('b')]]))]).toHaveLength(2)
})
