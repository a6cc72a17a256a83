import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { defaultHome, folderNameFor } from './new-project-folder.ts'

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

test('a received project’s folder is named by its address without the tail', () => {
  expect(folderNameFor('holiday-photos-0123456789ab')).toBe('holiday-photos')
  expect(folderNameFor('-0123456789ab')).toBe('-0123456789ab')
  expect(folderNameFor('holiday-photos-0123456789ab', 'Holiday photos')).toBe('holiday-photos')
  expect(folderNameFor('folder-0123456789ab', 'دليل الساحل')).toBe('دليل الساحل')
})
