/*
 * Checks the registry words for the Explorer's menus with a made-up set of facts and an explicit
 * platform, so nothing is registered.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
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
  // Each place contributes label, icon and command in turn, so index 5 is the command for the
  // empty place in a folder.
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
  vi.stubEnv('VELLORAN_NODE', 'C:\\n o\\node.exe')
  // The lookahead splits before `"start"` and before `"--open` without consuming them; the middle
  // piece is skipped, which leaves the words between them unchecked.
  const [line, , open] = explorerVerbEntries(facts as Facts, 'win32')[2]!
    .words.at(-2)!
    .split(/ (?="start"|"--open)/)
  expect([line, open]).toEqual([
    `"C:\\Windows\\System32\\conhost.exe" "--headless" "C:\\n o\\node.exe" "${join('x', 'bin', 'quarn')}"`,
    '"--open-path=%1"',
  ])
  vi.unstubAllEnvs()
  // Neither an unpackaged program without words nor another platform gets entries.
  expect(explorerVerbEntries({ ...facts, programWords: [] } as unknown as Facts, 'win32')).toEqual([])
  expect(explorerVerbEntries(facts as Facts, 'linux')).toEqual([])
})
