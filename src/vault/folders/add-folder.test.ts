/*
 * Checks the names that folders get as projects, whether from their manifest or from the folder
 * itself: control characters are kept out, and clashes are settled by folder names.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderWith, writeAt } from '../../../test/support/folder-with.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { calledHere, registerProject } from './add-folder.ts'

test.each([
  ['the folder', 'Bank\u202e\u001b[2J', {}],
  ['the file with its name', 'copy', { '.velloran.json': '{"name":"Bank\\u202e\\u001b[2J"}' }],
])('no project turns text around or steers a terminal by what %s is called', (_, folder, files) => {
  expect(calledHere(folderWith(folder, files))).toEqual({ name: 'Bank' })
})

test('a folder whose name another project has is told apart by the folders, not by a number', () => {
  const clients = tempFolder('clients')
  const add = (folder: string) => {
    const path = join(clients, folder)
    // As a template brings it.
    writeAt(join(path, '.velloran.json'), '{"name":"Website"}')
    const { name } = calledHere(path)
    // Each project is registered before the next is named, since a name is only taken once it is
    // on the list.
    registerProject(path, name)
    return name
  }
  const names = ['Bakery/Website', 'Ice cream/Website', 'Florist'].map(add)
  // The second takes the folder around it as its suffix; the third goes by its own folder, though
  // its manifest says Website.
  expect(names).toEqual(['Website', 'Website (Ice cream)', 'Florist'])
})
