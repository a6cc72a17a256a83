/*
 * Checks that copies started at once under one name end up in separate folders, and that an
 * impossible parent gives a refusal instead of a throw.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { holdingFolder, inNewFolder, TAKEN } from './new-folder.ts'

become(newPerson('Ann'))

test('copies that are made at once get folders of their own', async () => {
  const parent = join(tempFolder(), 'new')
  const make = async (folder: string) => {
    // The folder is held for as long as this work runs, so a second hold must be turned down
    // without running its own work.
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
  // A file stands where the parent folder would have to be.
  writeFileSync(file, '')
  const refused = { ok: false, error: expect.stringContaining(`no copy can be made in ${file}`) }
  expect(await inNewFolder(file, 'notes', async () => 'made')).toEqual(refused)
})
