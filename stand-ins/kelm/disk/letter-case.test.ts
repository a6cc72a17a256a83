/*
 * Checks how saves with names that differ by letter case alone behave on a disk that takes such
 * names for one. The saves are made in a project of their own, and its `.quarn` is copied into the
 * folding folder, where syncs then write the files. The tests share one `copy` and run in order,
 * most of them starting with a sync to a known save.
 */
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { type EngineCopy, engineCopy, newProject } from '../../../test/support/engine.ts'
import { copyFolder } from '../../../test/support/folder-with.ts'
import { foldingFolder } from '../../../test/support/folding-folder.ts'

/**
 * Without such a folder each test is skipped, and `copy` stays unset.
 */
const folder = foldingFolder()
let copy: EngineCopy

/** Saves made where letter case tells files apart, in a copy where it does not. */
beforeAll(async () => {
  if (!folder) return
  const project = await newProject()
  await project.save('1', { 'Readme.md': 'readme', 'docs/a': 'a', '.quarnignore': '*.o' })
  // Null removes a path, so this save renames a file and a folder by letter case alone.
  await project.save('2', { 'Readme.md': null, 'README.md': 'readme', docs: null, 'Docs/a': 'a' })
  // Here `notes.txt` and `Notes.txt` clash, as do the folders `docs` and `Docs`.
  await project.save('3', { 'notes.txt': 'small', 'Notes.txt': 'large', 'docs/b': 'b', 'what now?.txt': '?' })
  // Removing one side of each clash makes room for `notes.txt` and `docs`.
  await project.save('4', { 'Notes.txt': null, Docs: null })
  copy = engineCopy(folder)
  copyFolder(join(project.root, '.quarn'), join(folder, '.quarn'))
  await copy.run('sync', '1', '--reset')
})

const top = () => copy.names().filter(name => name !== '.quarnignore')
const changed = async () => (await copy.run('diff')).out

test.skipIf(!folder)('what others renamed by letter case alone is renamed here', async () => {
  // The rule `*.o` keeps this file out of the saves, yet it has to move along when its folder is
  // renamed.
  copy.write({ 'docs/made.o': 'made here' })
  await copy.run('sync', '2')
  expect([top(), copy.names('Docs'), await changed()]).toEqual([['Docs', 'README.md'], ['a', 'made.o'], ''])
  await copy.run('sync', '1')
  expect([top(), copy.names('docs'), await changed()]).toEqual([['Readme.md', 'docs'], ['a', 'made.o'], ''])
})

test.skipIf(!folder)('files that have no room beside others are named, and come once there is some', async () => {
  await copy.run('sync', '3', '--reset')
  const { out } = await copy.run('status', '--scan')
  expect(out.match(/(?<=beside the others: ).*/g)).toEqual(['Docs/a', 'notes.txt', 'what now?.txt'])
  // Files without room must not show up as deleted, so the diff stays empty.
  expect([copy.read('Notes.txt'), await changed()]).toEqual(['large', ''])
  await copy.run('sync', '4')
  expect([top(), copy.read('notes.txt'), await changed()]).toEqual([['README.md', 'docs', 'notes.txt'], 'small', ''])
})

test.skipIf(!folder)('a rename by letter case alone is saved as one, also when both names are told', async () => {
  await copy.run('sync', '1', '--reset')
  await copy.run('sync', '4', '--reset')
  copy.write({ 'README.md': null, 'ReadMe.md': 'readme' })
  await copy.run('dirty', 'README.md', 'ReadMe.md')
  // A deletion and an addition would be wrong here: both names mean the same entry on this disk.
  expect((await copy.run('stage', '.')).out).toBe('1 files (0 modified, 0 added, 0 deleted, 1 moved)')
  await copy.run('commit', '5')
  expect(await changed()).toBe('')
})

test.skipIf(!folder)('an edit right after a save is seen although the drive tells the same time', async () => {
  for (const text of ['1', '2', '3']) {
    await copy.save(text, { 'a.txt': text })
    // A look at the saved folder remembers how it looked.
    await copy.run('stage', '.', '--scan')
    // The saved text and the edit are one character long each, so the size does not give the
    // change away.
    copy.write({ 'a.txt': 'x' })
    expect(await changed()).toBe('modify a.txt')
  }
})

test.skipIf(!folder)('files that came while a clash waited, and have no room here, stay in the saves', async () => {
  const project = await newProject()
  await project.save('1', { 'a.txt': '1', 'Same.txt': 'large' })
  await project.run('branch', 'create', 'other')
  await project.run('branch', 'switch', 'other')
  // Changing `a.txt` on both branches makes the clash; `same.txt` has no room beside `Same.txt`
  // from the first save.
  await project.save('2', { 'a.txt': '2', 'Who comes?.txt': '?', 'same.txt': 'small' })
  await project.run('branch', 'switch', 'main')
  await project.save('2', { 'a.txt': '3' })
  const here = engineCopy(foldingFolder())
  copyFolder(join(project.root, '.quarn'), join(here.root, '.quarn'))
  await here.run('sync', '2', '--reset')
  expect((await here.run('branch', 'merge', 'other', '--message', 'both')).out).toContain('1 conflicted')
  here.write({ 'a.txt~base': null, 'a.txt~mine': null, 'a.txt~theirs': null })
  await here.run('unstage', 'a.txt')
  await here.run('stage', 'a.txt')
  await here.save('settled')
  // Two files of the save are not on this disk, and staging must not take that for their deletion.
  expect((await here.run('stage', '.', '--scan')).out).toMatch(/^0 files/)
  // Where the disk has room for all of them.
  copyFolder(join(here.root, '.quarn'), join(project.root, '.quarn'))
  await project.run('sync', '3', '--reset')
  expect(project.names()).toEqual(['Same.txt', 'Who comes?.txt', 'a.txt', 'same.txt'])
})
