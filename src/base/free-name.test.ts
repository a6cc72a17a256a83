import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { freeName } from './free-name.ts'

test('names that are taken get a number before their extension', () => {
  const folder = tempFolder()
  for (const name of ['notes.txt', 'notes-2.txt', 'plain', '.env']) writeFileSync(join(folder, name), '')
  expect(['notes.txt', 'plain', 'new.txt', '.env'].map(name => freeName(folder, name))).toEqual([
    'notes-3.txt',
    'plain-2',
    'new.txt',
    '.env-2',
  ])
})
