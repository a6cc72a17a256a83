import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { closeStore, openStore } from './database.ts'
import { takeRecord } from './exchange.ts'
import { EMPTY_LIST } from './file-lists.ts'

const HASH = 'a'.repeat(64)
const ID = 'b'.repeat(32)
const save = (parts: object) => ({
  number: 1,
  parents: [],
  branch: ID,
  files: EMPTY_LIST,
  links: [],
  metadata: [],
  ...parts,
})

test.each([
  ['a file above the copy', 'list', [['..', HASH, 1, ID]]],
  ['a file elsewhere', 'list', [['/etc/passwd', HASH, 1, ID]]],
  ['a file in the engine’s own folder', 'list', [['.Quarn', HASH, 1, ID]]],
  ['a file whose content has no hash', 'list', [['a.txt', '../../x', 1, ID]]],
  [
    'a file and a folder of one name',
    'list',
    [
      ['a', HASH, 1, ID],
      ['a', EMPTY_LIST, 0],
    ],
  ],
  [
    'a file named twice',
    'list',
    [
      ['a', HASH, 1, ID],
      ['a', HASH, 2, ID],
    ],
  ],
  ['a save that says more than saves do', 'save', { lines: ['\n'], ...save({}) }],
  ['a folder whose list did not come', 'list', [['a', HASH, 1]]],
  ['a save whose list did not come', 'save', save({ files: HASH })],
  ['a save whose parent did not come', 'save', save({ number: 2, parents: [HASH] })],
  ['a save with another save’s number', 'save', save({ number: 2 })],
  [
    'a link into the engine’s own folder',
    'save',
    save({ links: [{ path: 'a/.kelm', project: ID, source: '/', branch: 'main' }] }),
  ],
  ['a link to no folder', 'save', save({ links: [{ path: 'a', project: ID, source: 5, branch: 'main' }] })],
] as const)('%s is not taken from another store', (_, kind, record) => {
  const store = openStore(join(tempFolder('store'), 'store.db'))
  expect(() => takeRecord(store, { kind }, Buffer.from(JSON.stringify(record)))).toThrow()
  expect(store.database.prepare('select count(*) as rows from save').get()).toEqual({ rows: 0 })
  closeStore(store)
})
