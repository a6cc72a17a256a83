import { expect, test, vi } from 'vitest'
import type { Facts } from '../desktop/desktop.ts'
import { explorerVerbEntries } from './explorer-verb.ts'
import { deliverOpenPath, openPathFromArgv, takeOpenPath } from './open-path.ts'

test.each([
  [['app', '--open-path=/a b/c.txt'], '/a b/c.txt'],
  [['--OPEN-PATH="C:"'], 'C:\\'],
  [['--open-path=C:'], 'C:\\'],
  [['--open-path=""'], null],
  [['--open', '/a'], null],
])('%j names %s', (words, path) => {
  expect(openPathFromArgv(words)).toBe(path)
})

test('a path that nothing can look at is noted, and not opened', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  await deliverOpenPath(`/${'a'.repeat(5000)}`)
  expect(warn).toHaveBeenCalledOnce()
  expect(takeOpenPath()).toBeNull()
})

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
