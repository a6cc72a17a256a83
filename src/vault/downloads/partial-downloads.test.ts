/*
 * Exercises the life of an interrupted clone on real temporary folders: it is set aside or
 * cleared, recorded, listed and dropped on request. The record lives in the current person's user
 * data, so each test becomes a new person first and starts without entries. The later tests cover
 * several processes writing that record at once, and a record that cannot be read or written.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { compileModule, runModule } from '../../../test/support/module-process.ts'
import { become, newPerson, type Person } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import {
  clearRefusedClone,
  dropPartialDownload,
  partialClone,
  partialDownloads,
  readPartials,
  rememberPartial,
  viewKeyOf,
} from './partial-downloads.ts'

const ID = '0a'.repeat(16)
let ann: Person

beforeEach(() => {
  ann = newPerson('Ann')
  become(ann)
})

/**
 * Gives each clone a parent of its own, so listing the parent shows exactly what a refusal left
 * behind.
 */
function clone(bytes: number): { parent: string; destination: string } {
  const parent = tempFolder('clones')
  const destination = join(parent, 'notes')
  mkdirSync(destination)
  writeFileSync(join(destination, 'pack'), Buffer.alloc(bytes))
  return { parent, destination }
}

test('a refused clone with much in it waits under its view; one with little is cleared', async () => {
  const view = join(tempFolder('view'), 'view.txt')
  writeFileSync(view, '**\n')
  const args = ['clone', 'address', 'notes', '--view', view]
  const large = clone(9 * 1024 ** 2)
  await clearRefusedClone({ destination: large.destination, existedBefore: false, repository: ID, args })
  const aside = partialClone(large.parent, ID, viewKeyOf(args))
  expect(aside).toMatch(new RegExp(`\\.velloran-partial-${ID}-[0-9a-f]{12}$`))
  expect(readdirSync(aside)).toEqual(['pack'])
  expect(partialDownloads()).toMatchObject([{ path: aside, repository: ID, bytes: 9 * 1024 ** 2 }])

  const small = clone(5 * 1024 ** 2)
  // A destination that was there before the clone is left alone, however little it holds; the same
  // folder is cleared once it counts as made by the clone.
  await clearRefusedClone({ destination: small.destination, existedBefore: true, repository: ID, args })
  expect(existsSync(small.destination)).toBe(true)
  await clearRefusedClone({ destination: small.destination, existedBefore: false, repository: ID, args })
  // An empty parent shows that the small clone was not set aside under another name either.
  expect(readdirSync(small.parent)).toEqual([])
})

test('downloads set aside are dropped by name or all together, and no other folder ever', async () => {
  const parent = tempFolder('kept')
  const entry = (path: string) => ({ path, repository: ID, bytes: 1, at: 1 })
  const [one, two] = ['1', '2'].map(key => partialClone(parent, ID, key)) as [string, string]
  const innocent = join(parent, 'innocent')
  for (const folder of [one, two, innocent]) mkdirSync(folder)
  for (const path of [one, two, innocent, partialClone(parent, ID, 'vanished')]) rememberPartial(entry(path))
  // Four are remembered and three read back: the vanished one still counts though its folder was
  // never made, but innocent lacks the name of a download set aside and is left out.
  expect(readPartials()).toHaveLength(3)
  expect(await dropPartialDownload(innocent)).toEqual({
    ok: false,
    dropped: [],
    error: `no download set aside at ${innocent}: \`quarn cache\` lists them`,
  })
  expect(await dropPartialDownload(`${one}/`)).toEqual({ ok: true, dropped: [entry(one)] })
  // Work set aside shares the record but has its own kind: dropping all passes over it, and it
  // goes when its own path is given.
  const work = { ...entry(join(tempFolder('copy'), '.quarn/velloran-set-aside/a-1')), kind: 'set-aside' as const }
  mkdirSync(work.path, { recursive: true })
  rememberPartial(work)
  expect(await dropPartialDownload(' ALL ')).toEqual({ ok: true, dropped: [entry(two)] })
  expect(await dropPartialDownload(work.path)).toEqual({ ok: true, dropped: [work] })
  expect(readdirSync(parent)).toEqual(['innocent'])
  // The vanished entry has no folder to drop, so nothing is left for all to find.
  expect(await dropPartialDownload('all')).toMatchObject({ error: 'no download is set aside on this computer' })
})

test('processes that set something aside at once lose no entry', async () => {
  // Each process repeats its own letter into a repository id, so the 4 × 20 paths are all
  // different and a lost update would show as fewer than 80.
  const keeper = compileModule(`
    import { rememberPartial } from './src/vault/downloads/partial-downloads.ts'
    const repository = process.argv[2].repeat(32)
    for (let at = 0; at < 20; at++) rememberPartial({ path: '/x/.velloran-partial-' + repository + '-' + at, repository, bytes: 1, at })
  `)
  await Promise.all(['a', 'b', 'c', 'd'].map(who => runModule(keeper, [who])))
  expect(readPartials()).toHaveLength(80)
})

test('a broken record reads as none, and one that cannot be written is only logged', () => {
  writeFileSync(join(ann.userData, 'partial-downloads.json'), '{"path":')
  expect(readPartials()).toEqual([])
  mkdirSync(join(ann.userData, 'shut'))
  // User data now points at a regular file, under which nothing can be created, so the write must
  // fail; the call still returns and leaves a warning.
  process.env.VELLORAN_USER_DATA = join(ann.userData, 'partial-downloads.json')
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  rememberPartial({ path: partialClone('/x', ID, ''), repository: ID, bytes: 1, at: 1 })
  expect(warn.mock.calls.flat().join()).toContain('[clone] the record of downloads set aside could not be written')
})
