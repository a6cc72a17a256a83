import { expect, test } from 'vitest'
import type { Facts } from '../desktop/desktop.ts'
import { explorerVerbEntries } from './explorer-verb.ts'

test('the menus of the Explorer start this program with what was clicked', () => {
  const facts = {
    packaged: false,
    program: 'C:\\E\\electron.exe',
    programWords: ['C:\\my app'],
    applicationFolder: 'x',
  }
  const entries = explorerVerbEntries(facts as Facts, 'win32')
  expect(entries).toHaveLength(9)
  expect(entries[5]!.words).toEqual([
    'add',
    'HKCU\\Software\\Classes\\Directory\\Background\\shell\\Velloran\\command',
    '/ve',
    '/t',
    'REG_SZ',
    '/d',
    '"C:\\E\\electron.exe" "C:\\my app" "--open-path=%V"',
    '/f',
  ])
  expect(explorerVerbEntries({ ...facts, programWords: [] } as unknown as Facts, 'win32')).toEqual([])
  expect(explorerVerbEntries(facts as Facts, 'linux')).toEqual([])
})
