/*
 * Checks the naming rules through tables of input and expected result, and the search for a free
 * name against real files in a temporary folder.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { canBeHere, safeSegment } from './file-names.ts'
import { freeName } from './files-and-folders.ts'

// A run of refused characters becomes one dash, so `"?` at the end gives a single "-". `..` loses
// its dots, is left empty and falls back to "Project".
test.each([
  [' Holiday: "2024"? ', 'Holiday- -2024-'],
  ['../../plans', '..-..-plans'],
  ['..', 'Project'],
  ['plans\nrm -rf', 'plans-rm -rf'],
  ['in\u202evoice', 'in-voice'],
  ['Con', 'Project Con'],
  ['aux.old', 'Project aux.old'],
  ['Console', 'Console'],
  // Others name the projects that they share: git would run what such a folder brings.
  ['.Git', 'Project .Git'],
  ['.gitea', '.gitea'],
])('a project named %j gets the folder "%s"', (name, folder) => expect(safeSegment(name)).toBe(folder))

test('names that are taken get a number before their extension', () => {
  const folder = tempFolder()
  for (const name of ['notes.txt', 'notes-2.txt', 'plain', '.env']) writeFileSync(join(folder, name), '')
  // `freeName` only looks and makes nothing, so these calls don't affect each other. "notes.txt"
  // and "notes-2.txt" exist, which leaves 3.
  expect(['notes.txt', 'plain', 'new.txt', '.env'].map(name => freeName(folder, name))).toEqual([
    'notes-3.txt',
    'plain-2',
    'new.txt',
    '.env-2',
  ])
})

// The platform is passed in, so the Windows rules are checked on every system. "com10" passes
// because only one digit may follow "com" in a device name.
test.each([
  ['plans/aux.txt', false],
  ['plans/COM¹.txt', false],
  ['plans/what?.txt', false],
  ['plans/end.', false],
  ['plans/console.txt', true],
  ['plans/com10.txt', true],
  ['план/計画.txt', true],
])('Windows can have a file at %s: %s', (path, can) => expect(canBeHere(path, 'win32')).toBe(can))
