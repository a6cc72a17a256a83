import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { folderWith } from '../../test/support/folder-with.ts'
import { keepBootLook, readBootLook } from './boot-look.ts'
import { resetAfterVersionChange, resetForTests, updatedFrom } from './version-change.ts'

beforeEach(() => {
  resetForTests()
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

test('a change of version has pages begin anew, and tells from which version', () => {
  const home = folderWith('data', {
    'velloran/Local Storage/x': '',
    'velloran/Preferences': '',
    'velloran/vault/a': '',
  })
  const config = folderWith('data', { 'velloran/settings.json': '{}' })
  vi.stubEnv('XDG_DATA_HOME', home)
  keepBootLook({ theme: 'dark', bg: '#000', ink: '#fff' })
  expect([resetAfterVersionChange('1.0.0', config), updatedFrom()]).toEqual([true, null])
  expect(readdirSync(join(home, 'velloran')).sort()).toEqual(['.installed-version', 'vault'])
  expect([readBootLook(), existsSync(join(config, 'velloran/settings.json'))]).toEqual([null, false])
  expect(resetAfterVersionChange('1.0.0', config)).toBe(false)
  expect([resetAfterVersionChange('1.1.0', config), updatedFrom()]).toEqual([true, '1.0.0'])
})

test('a reset that fails half way is tried again at the next start', () => {
  const home = folderWith('data', { 'velloran/Preferences/held': '' })
  vi.stubEnv('XDG_DATA_HOME', home)
  expect([resetAfterVersionChange('1.0.0', home), resetAfterVersionChange('1.0.0', home)]).toEqual([true, true])
})
