import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { defaultHome, folderNameFor } from './new-project-folder.ts'
import { freeName, givenName, uniqueNameIn } from './project-names.ts'

test('a new project gets a folder of its own below the managed one', () => {
  const home = tempFolder()
  vi.stubEnv('HOME', home)
  mkdirSync(join(home, 'Velloran', 'Plans'), { recursive: true })
  expect(defaultHome(' Plans ')).toBe(join(home, 'Velloran', 'Plans-2'))
  expect(defaultHome('a/b:c?')).toBe(join(home, 'Velloran', 'a-b-c-'))
  expect([defaultHome(''), defaultHome('...')]).toEqual(
    ['project', 'Project'].map(name => join(home, 'Velloran', name)),
  )
  vi.unstubAllEnvs()
})

test('names that are taken get a number before their extension', () => {
  const folder = tempFolder()
  for (const name of ['notes.txt', 'notes-2.txt', 'plain', '.env']) writeFileSync(join(folder, name), '')
  expect(['notes.txt', 'plain', 'new.txt', '.env'].map(name => freeName(folder, name))).toEqual([
    'notes-3.txt',
    'plain-2',
    'new.txt',
    '.env-2',
  ])
  const projects = ['notes', 'notes-2'].map(name => ({ path: `/${name}`, name, addedAt: 1 }))
  expect(uniqueNameIn({ version: 8, projects }, ' Notes ')).toBe('Notes-3')
  expect(givenName(` ${'n'.repeat(59)}😀 and more`)).toBe(`${'n'.repeat(59)}😀`)
})

test('a received project’s folder is named by its address without the tail', () => {
  expect(folderNameFor('holiday-photos-0123456789ab')).toBe('holiday-photos')
  expect(folderNameFor('-0123456789ab')).toBe('-0123456789ab')
})
