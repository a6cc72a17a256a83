import { existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { type EngineCopy, engineCopy, kelm, newProject } from '../../test/support/engine.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { branchByName, keepBranch } from '../store/branches.ts'
import { closeStore, openStore, type Store, setFact, sql } from '../store/database.ts'
import { keepRows, type Row, readRows } from '../store/file-lists.ts'
import { hashOf } from '../store/hashes.ts'
import { makeSave, needSave } from '../store/saves.ts'
import type { Copy } from './copy.ts'
import { executableAt } from './disk/file-mode.ts'

/** A copy in a folder with somebody's other files. Its store, like that of a bundle, may be anybody's work. */
async function forged(statement: string | Forgery, ...values: (string | number | null)[]): Promise<EngineCopy> {
  const root = join(tempFolder('home'), 'copy')
  mkdirSync(root)
  writeFileSync(join(root, '../precious.txt'), 'precious')
  const copy = engineCopy(root)
  await copy.run('repository', 'create', 'velloran://127.0.0.1:9/project')
  await copy.save('one', { 'evil/a.txt': 'evil' })
  const store = openStore(join(root, '.quarn/store.db'))
  if (typeof statement === 'string') sql(store, statement).run(...values)
  else statement(store)
  closeStore(store)
  return copy
}

type Forgery = (store: Store) => void

/** Gives a folder another name, in a save that is as good as any: whoever forges a store knows how its hashes are made. */
function named(name: string): Forgery {
  return store => {
    const { latest } = branchByName(store, 'main')!
    standOn(
      store,
      keepRows(
        store,
        readRows(store, needSave(store, latest!).files).map(([, ...row]) => [name, ...row]),
      ),
    )
  }
}

function standOn(store: Store, files: string): void {
  const main = branchByName(store, 'main')!
  const { id } = makeSave(store, { parents: [], branch: main.id, files, links: [], metadata: [] })
  keepBranch(store, { ...main, latest: id })
  setFact(store, 'save', id)
}

const UNDO = 'insert into undo values (?, ?, 0, ?)'

test.each([
  ['writes a file outside', named('..'), []],
  ["writes into the engine's folder", named('.quarn'), []],
  ["writes into the engine's folder by its short name", named('QUARN~1'), []],
  ['puts a file back in the settings of a version-control program', UNDO, ['.git/config', hashOf('evil'), null]],
  ['puts a file back outside', UNDO, ['../a.txt', hashOf('evil'), null]],
  ['takes a file back outside', UNDO, ['../precious.txt', null, hashOf('precious')]],
  ['saves a file from outside', 'insert into changed values (?)', ['../precious.txt']],
])('a forged store that %s is refused', async (_, statement, values) => {
  const copy = await forged(statement, ...values)
  copy.write({ evil: null })
  // In processes of their own: a running engine has the store's lists at hand.
  const runs = [
    await kelm(copy.root, ['stage', '.'], { env: {} }),
    await kelm(copy.root, ['sync', '1', '--reset'], { env: {} }),
  ]
  expect(runs.map(({ out }) => out).join('\n')).toContain('which is no file of a project')
  const outside = join(copy.root, '..')
  expect(readFileSync(join(outside, 'precious.txt'), 'utf8')).toBe('precious')
  expect([join(outside, 'a.txt'), join(copy.root, '.quarn/a.txt')].filter(existsSync)).toEqual([])
})

test('a file list that is none ends a run', async () => {
  const copy = await forged("update list set entries = 'null', size = null, base = null")
  expect((await kelm(copy.root, ['stage', '.'], { env: {} })).status).toBe(1)
})

test.each(['.git', 'GIT~1', '.git. ', '.g\u200Cit'])(
  'a copy takes no folder %j of a version-control program from others',
  async name => {
    const copy = await forged(named(name))
    copy.write({ evil: null })
    expect((await kelm(copy.root, ['sync', '1', '--reset'], { env: {} })).status).toBe(0)
    expect(copy.names()).toEqual([])
  },
)

test('a copy takes no file by which git would run commands that others wrote', async () => {
  const copy = await newProject()
  const files = { config: '[core]\n\tfsmonitor = ./evil\n', 'objects/a': 'a', 'docs/HEAD': 'of the river' }
  await copy.save('one', { ...files, HEAD: 'ref: refs/heads/main\n', 'sub/head': `${'0a'.repeat(20)}\n` })
  copy.write({ config: null, objects: null, docs: null, HEAD: null, sub: null })
  expect((await kelm(copy.root, ['sync', '1', '--reset'], { env: {} })).status).toBe(0)
  expect(copy.names()).toEqual(['config', 'docs', 'objects'])
  expect(existsSync(join(copy.root, 'docs/HEAD'))).toBe(true)
  // It stays in the saves.
  await copy.save('two', { 'a.txt': 'a' })
  expect((await copy.run('file', 'write', '--path', 'HEAD', '--revision', '2', '--output', 'out')).status).toBe(0)
})

test.each([
  ['deeper than any path', 3000, 1],
  ['over and over', 40, 10],
])('a folder that lies %s is refused', async (_, deep, times) => {
  const copy = await forged(store => standOn(store, foldersIn(store, deep, times)))
  for (const words of [['stage', '.'], ['sync', '1', '--reset'], ['diff']])
    expect((await kelm(copy.root, words, { env: {} })).out).toContain('folders without end')
})

/** So many folders in one another, each of them so many times in the one above, with one file at the end. */
function foldersIn(store: Store, deep: number, times: number): string {
  let below = keepRows(store, [['a.txt', hashOf('a'), 1, 'a'.repeat(32)]])
  for (let depth = 0; depth < deep; depth++)
    below = keepRows(
      store,
      Array.from({ length: times }, (_, at): Row => [String(at), below, 1]),
    )
  return below
}

test.each([
  ['a path', (secret: string) => `../../../../../../..${secret}`, undefined],
  ['a link to the folder', () => 'secret', '.quarn/outgoing'],
])('content set aside is put back from its own folder only: not by %s', async (_, named, link) => {
  const copy = await newProject()
  await copy.save('one', { 'a.txt': 'a' })
  const secret = join(tempFolder('home'), 'secret')
  writeFileSync(secret, 'secret')
  if (link) symlinkSync(dirname(secret), join(copy.root, link))
  const store = openStore(join(copy.root, '.quarn/store.db'))
  sql(store, UNDO).run('taken.txt', named(secret), null)
  closeStore(store)
  await copy.run('stage', '.')
  expect(copy.names()).toEqual(['a.txt'])
})

test('content is set aside in the copy alone, also where a link waits for it', async () => {
  const copy = await forged('delete from undo')
  await copy.save('two', { 'evil/a.txt': 'good' })
  await copy.run('sync', '1')
  const store = openStore(join(copy.root, '.quarn/store.db'))
  sql(store, 'delete from piece where hash = ?').run(hashOf('evil'))
  closeStore(store)
  const outside = join(copy.root, '../autostart')
  mkdirSync(join(copy.root, '.quarn/outgoing'), { recursive: true })
  symlinkSync(outside, join(copy.root, '.quarn/outgoing', hashOf('evil')))
  await copy.run('sync', '2')
  expect([copy.read('evil/a.txt'), existsSync(outside)]).toEqual(['good', false])
})

/** What SQLite takes for a change that was broken off, and ends by deleting the file that it names. */
function journalAgainst(file: string, pages: number): Buffer {
  const magic = Buffer.from('d9d505f920a163d7', 'hex')
  const numbers = (...all: number[]) => Buffer.from(Uint32Array.from(all).buffer).swap32()
  const name = Buffer.from(file)
  const head = Buffer.concat([magic, numbers(0, 0, pages, 512, 8192)], 512)
  const sum = name.reduce((sum, byte) => sum + byte, 0)
  return Buffer.concat([head, numbers(0x20001), name, numbers(name.length, sum), magic])
}

test('a journal that came with a store deletes nothing', async () => {
  const copy = await forged('delete from undo')
  const [file, precious] = [join(copy.root, '.quarn/store.db'), join(copy.root, '../precious.txt')]
  writeFileSync(`${file}-journal`, journalAgainst(precious, statSync(file).size / 8192))
  expect((await kelm(copy.root, ['status'], { env: {} })).status).toBe(0)
  expect(existsSync(precious)).toBe(true)
})

test.each(['store.db', 'lock'])("a link in place of a copy's %s has no other database written to", async name => {
  const copy = await forged('delete from undo')
  const [own, other] = [join(copy.root, '.quarn', name), join(copy.root, '../other')]
  closeStore(openStore(other, '', 1))
  const before = readFileSync(other)
  rmSync(own)
  symlinkSync(other, own)
  expect((await kelm(copy.root, ['stage', '.'], { env: {} })).out).toContain('a link to somewhere outside')
  expect(readFileSync(other).equals(before)).toBe(true)
})

test('a link empties no file by the name of a passing one', () => {
  const dot = tempFolder('dot')
  const precious = join(tempFolder('home'), 'precious.txt')
  writeFileSync(precious, 'precious')
  symlinkSync(precious, join(dot, `mark-${process.pid}`))
  expect(executableAt({ dot } as Copy, { mode: 0o644 }, true)).toBe(false)
  expect(readFileSync(precious, 'utf8')).toBe('precious')
})

test('of a store that becomes another project, the history alone is kept', async () => {
  const copy = await forged(UNDO, 'evil/a.txt', null, hashOf('evil'))
  expect((await copy.run('repository', 'rekey', 'a'.repeat(32))).status).toBe(0)
  expect([copy.names('evil'), (await copy.run('stage', '.')).out]).toEqual([
    ['a.txt'],
    '0 files (0 modified, 0 added, 0 deleted, 0 moved)',
  ])
})

test.each([
  'create trigger kept before delete on staged begin select raise(ignore); end',
  'create view taken as select * from fact',
  'create virtual table found using fts5(path)',
])('a store with rules of its own is not used: %s', async rule => {
  const copy = await forged('delete from undo')
  const store = openStore(join(copy.root, '.quarn/store.db'))
  store.database.exec(rule)
  closeStore(store)
  expect((await copy.run('stage', '.')).out).toContain('is damaged')
})
