/*
 * Runs `takenPlace` over a table of file paths, one link path and the answer expected. Files and
 * link are passed together because either can be in the way; undefined means that neither is.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { openStore } from './database.ts'
import { EMPTY_LIST, editList } from './file-lists.ts'
import { takenPlace } from './own-places.ts'

const ID = 'b'.repeat(32)

// The first case has `.velloran.json` as a file and `.velloran/versions` as a folder, which is
// allowed. Later ones swap file and folder or put a link there; `.QuarnIgnore` comes back in its
// own letter case.
test.each([
  [
    ['.quarnignore', '.velloran.json', '.velloran/superposed', '.velloran/versions/a~bob.txt', 'versions'],
    'in',
    undefined,
  ],
  [['.QuarnIgnore/a.txt'], 'in', '.QuarnIgnore'],
  [['.velloran.json/a.txt'], 'in', '.velloran.json'],
  [['.velloran'], 'in', '.velloran'],
  [['.velloran/superposed/a.txt'], 'in', '.velloran/superposed'],
  [['.velloran/versions'], 'in', '.velloran/versions'],
  [[], '.velloran/versions', '.velloran/versions'],
  [[], '.quarnignore', '.quarnignore'],
])('of the files %j and a link at %s, what is in the way is %s', (paths, link, taken) => {
  const store = openStore(join(tempFolder('store'), 'store.db'))
  const file = { hash: 'a'.repeat(64), id: ID, size: 1 }
  const files = editList(
    store,
    EMPTY_LIST,
    paths.map(path => [path, file]),
  )
  const links = [{ path: link, project: ID, source: '/', branch: 'main' }]
  expect(takenPlace(store, { files, links })).toBe(taken)
})
