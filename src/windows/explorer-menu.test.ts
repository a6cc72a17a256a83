/*
 * Checks the words handed to the Windows registry tool without running it: the platform is passed
 * in, so the test works on other systems too. It covers a plain program, a start through Node, and
 * the cases that yield no entries.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Facts } from '../desktop/desktop.ts'
import { explorerVerbEntries } from './explorer-menu.ts'

test('the menus of the Explorer start this program with what was clicked', () => {
  const facts = {
    packaged: false,
    program: 'C:\\E\\electron.exe',
    programWords: ['C:\\my app'],
    applicationFolder: 'x',
  }
  const entries = explorerVerbEntries(facts as Facts, 'win32')
  expect(entries).toHaveLength(9)
  // Three places with three values each give nine entries; index 5 is the command of the second
  // place, hence `%V`.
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
  // In a checkout they start what `npm start` does; without a tray, only a terminal can end it.
  vi.stubEnv('VELLORAN_NODE', 'C:\\n o\\node.exe')
  // Index 2 is the command of the first place, and the word before the closing `/f` is its value.
  const opens = (needsBrowser: boolean) =>
    explorerVerbEntries({ ...facts, needsBrowser } as Facts, 'win32')[2]!.words.at(-2)
  const start = `"C:\\n o\\node.exe" "${join('x', 'bin', 'quarn')}" "start" "--window" "--open-path=%1"`
  expect([true, false].map(opens)).toEqual([start, `"C:\\Windows\\System32\\conhost.exe" "--headless" ${start}`])
  vi.unstubAllEnvs()
  // Unpackaged and without program words, there is nothing that would start the application.
  expect(explorerVerbEntries({ ...facts, programWords: [] } as unknown as Facts, 'win32')).toEqual([])
  expect(explorerVerbEntries(facts as Facts, 'linux')).toEqual([])
})
