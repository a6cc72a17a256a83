/*
 * Runs the carry-over on folders written to disk, and checks the list of earlier folders with
 * platform, environment and home folder passed in.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderWith } from '../../test/support/folder-with.ts'
import { carryEarlierUserData, earlierUserDataDirs } from './earlier-data.ts'

test('the data of an earlier version is taken over once, and what is there already stays', () => {
  const neither = folderWith('data', { 'settings.json': '{}' })
  const earlier = folderWith('data', {
    'vault/projects.json': 'old projects',
    'settings.json': 'old settings',
    'Cache/x': '',
    'service.LOG': '',
  })
  const data = folderWith('data', { 'settings.json': 'new settings' })
  // The data folder itself is passed over and `neither` has no vault or Local Storage, so the
  // third folder is the source. Of its four entries vault alone is copied: settings.json is there
  // already, Cache is left behind, and `service.LOG` is a log in any letter case.
  const { from, copied } = carryEarlierUserData(data, [data, neither, earlier])
  expect([from, copied]).toEqual([earlier, ['vault']])
  expect(readFileSync(join(data, 'vault/projects.json'), 'utf8')).toBe('old projects')
  expect(readFileSync(join(data, 'settings.json'), 'utf8')).toBe('new settings')
  // The first call left its .carried file, so this one returns before it looks at a folder that
  // would qualify.
  expect(carryEarlierUserData(data, [folderWith('data', { 'vault/a': '' })])).toEqual({ from: null, copied: [] })
})

test('earlier versions kept their data elsewhere on each system', () => {
  expect(earlierUserDataDirs('win32', { APPDATA: 'C:\\me' }, 'C:\\home')[0]).toBe('C:\\me\\velloran-desktop')
  expect(earlierUserDataDirs('darwin', {}, '/Users/me')[1]).toBe('/Users/me/Library/Application Support/Velloran')
  expect(earlierUserDataDirs('linux', {}, '/home/me')[0]).toBe('/home/me/.config/velloran-desktop')
})
