/*
 * Checks what happens to a person's data across versions: taking it over from an earlier folder,
 * and clearing what pages left behind. The tests that touch the disk build their folders with one
 * helper, run the call, and then compare what is left. For the resets, `XDG_DATA_HOME` points at
 * such a folder, and the data lies in `velloran` below it. The calls within a test build on each
 * other, since a later one meets what an earlier one left.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { carryEarlierUserData, earlierUserDataDirs } from './app-data.ts'
import { keepBootLook, readBootLook } from './boot-look.ts'
import { resetAfterVersionChange, resetForTests, updatedFrom } from './version-change.ts'

function folder(files: Record<string, string>): string {
  const root = tempFolder('data')
  for (const [path, text] of Object.entries(files)) {
    // The `..` takes off the file's name: for `vault/projects.json` this makes `vault`, and for
    // `settings.json` it is the root, which `recursive` lets exist already.
    mkdirSync(join(root, path, '..'), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  return root
}

test('the data of an earlier version is taken over once, and what is there already stays', () => {
  const neither = folder({ 'settings.json': '{}' })
  const earlier = folder({
    'vault/projects.json': 'old projects',
    'settings.json': 'old settings',
    'Cache/x': '',
    'service.LOG': '',
  })
  const data = folder({ 'settings.json': 'new settings' })
  const { from, copied } = carryEarlierUserData(data, [data, neither, earlier])
  expect([from, copied]).toEqual([earlier, ['vault']])
  expect(readFileSync(join(data, 'vault/projects.json'), 'utf8')).toBe('old projects')
  expect(readFileSync(join(data, 'settings.json'), 'utf8')).toBe('new settings')
  // `data` has a `vault` by now, so even a folder that offers one is not taken.
  expect(carryEarlierUserData(data, [folder({ 'vault/a': '' })])).toEqual({ from: null, copied: [] })
})

test('earlier versions kept their data elsewhere on each system', () => {
  expect(earlierUserDataDirs('win32', { APPDATA: 'C:\\me' }, 'C:\\home')[0]).toBe('C:\\me\\velloran-desktop')
  expect(earlierUserDataDirs('darwin', {}, '/Users/me')[1]).toBe('/Users/me/Library/Application Support/Velloran')
  expect(earlierUserDataDirs('linux', {}, '/home/me')[0]).toBe('/home/me/.config/velloran-desktop')
})

beforeEach(() => {
  resetForTests()
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

test('a change of version has pages begin anew, and tells from which version', () => {
  const home = folder({ 'velloran/Local Storage/x': '', 'velloran/Preferences': '', 'velloran/vault/a': '' })
  const config = folder({ 'velloran/settings.json': '{}' })
  vi.stubEnv('XDG_DATA_HOME', home)
  // Puts a look both in memory and on the disk, so that the checks below show the reset clearing
  // the two.
  keepBootLook({ theme: 'dark', bg: '#000', ink: '#fff' })
  expect([resetAfterVersionChange('1.0.0', config), updatedFrom()]).toEqual([true, null])
  expect(readdirSync(join(home, 'velloran')).sort()).toEqual(['.installed-version', 'vault'])
  expect([readBootLook(), existsSync(join(config, 'velloran/settings.json'))]).toEqual([null, false])
  expect(resetAfterVersionChange('1.0.0', config)).toBe(false)
  expect([resetAfterVersionChange('1.1.0', config), updatedFrom()]).toEqual([true, '1.0.0'])
})

test('a reset that fails half way is tried again at the next start', () => {
  // Here `Preferences` is a folder with something in it, not a file as above. The second call with
  // the same version answers true again, where above it answered false.
  const home = folder({ 'velloran/Preferences/held': '' })
  vi.stubEnv('XDG_DATA_HOME', home)
  expect([resetAfterVersionChange('1.0.0', home), resetAfterVersionChange('1.0.0', home)]).toEqual([true, true])
})
