import { existsSync, mkdirSync, renameSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { writeAt } from '../../../test/support/folder-with.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { arrivingAt, holdingFolder, inNewFolder, noteClone, TAKEN } from './folder-for-copy.ts'

become(newPerson('Ann'))

test('copies that are made at once get folders of their own', async () => {
  const parent = join(tempFolder(), 'new')
  const make = async (folder: string) => {
    expect(await holdingFolder(folder, async () => 'made twice')).toBe(TAKEN)
    mkdirSync(folder)
    return folder
  }
  const folders = await Promise.all([1, 2, 3].map(() => inNewFolder(parent, 'notes', make)))
  expect(folders[0]).toBe(join(parent, 'notes'))
  expect(new Set(folders).size).toBe(3)
})

test('a place that cannot hold a copy is refused', async () => {
  const file = join(tempFolder(), 'file')
  writeFileSync(file, '')
  const refused = { ok: false, error: expect.stringContaining(`no copy can be made in ${file}`) }
  expect(await inNewFolder(file, 'notes', async () => 'made')).toEqual(refused)
})

test('what a killed clone left makes way, but not once somebody has worked in it', async () => {
  const parent = tempFolder()
  const folder = join(parent, 'notes')
  const aside = join(parent, `.velloran-partial-${'a'.repeat(32)}`)
  const where = () => inNewFolder(parent, 'notes', async made => made)
  noteClone(folder, aside, 'a'.repeat(32))
  writeAt(join(folder, '.quarn/id'), 'id')
  writeAt(join(folder, 'a.txt'), 'mine\n')
  const later = Date.now() / 1000 + 3600
  utimesSync(join(folder, 'a.txt'), later, later)
  expect(await where()).not.toBe(folder)
  expect(existsSync(join(folder, 'a.txt'))).toBe(true)
  utimesSync(join(folder, 'a.txt'), 1, 1)
  expect(await where()).toBe(folder)
  expect(existsSync(join(aside, 'a.txt'))).toBe(true)
})

test("somebody's own folder is not cleared away from where a killed copy was to come", async () => {
  const parent = tempFolder()
  const folder = join(parent, 'notes')
  writeAt(join(parent, 'own/a.txt'), 'mine\n')
  await wait(50)
  writeFileSync(arrivingAt(folder), '{}')
  const killed = Date.now() / 1000 - 2
  utimesSync(arrivingAt(folder), killed, killed)
  await wait(50)
  renameSync(join(parent, 'own'), folder)
  expect(await inNewFolder(parent, 'notes', async made => made)).not.toBe(folder)
  expect(existsSync(join(folder, 'a.txt'))).toBe(true)
})
