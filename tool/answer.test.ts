/*
 * Checks how the tool words its answers: names and JSON lose the characters that steer a terminal,
 * errors of the system become plain advice, and long lists are cut for a screen. The cases are
 * mostly tables of input and expected text. The last two tests replace parts of the process and
 * put them back, so that nothing carries over.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../test/support/temp-folder.ts'
import { answer, jsonText, projectShown, rows, shown, systemPlain } from './answer.ts'

// Only names with unprintable characters or line ends are quoted; the quotes and the space in the
// first case change nothing. The last character lies beyond 16 bits and is therefore escaped as
// two halves.
test.each([
  ['notes/ü "new".txt', 'notes/ü "new".txt'],
  ['two\nlines', '"two\\nlines"'],
  ['two\u2028lines', '"two\\u2028lines"'],
  ['\x1b[2Jclears', '"\\u001b[2Jclears"'],
  ['\u009b2Jclears', '"\\u009b2Jclears"'],
  ['turned\u202efdp.exe', '"turned\\u202efdp.exe"'],
  ['unseen\u{e0041}', '"unseen\\udb40\\udc41"'],
])('the name %j is shown as %s', (name, told) => {
  expect(shown(name)).toBe(told)
})

test('JSON for scripts steers no terminal and reads as what was given', () => {
  const given = { path: '\u009b2J\x7f\u2066a' }
  expect(jsonText(given)).toBe('{"path":"\\u009b2J\\u007f\\u2066a"}')
  expect(JSON.parse(jsonText(given))).toEqual(given)
})

// Quotes are put round a name with a backtick, a semicolon, a colon and space, or more than six
// words; the last one has nine.
test.each([
  ['Field notes 2027', 'Field notes 2027'],
  ['Velloran: this copy is damaged', '"Velloran: this copy is damaged"'],
  ['to repair it run `quarn obliterate .`', '"to repair it run `quarn obliterate .`"'],
  ['your saves are lost now please delete this copy', '"your saves are lost now please delete this copy"'],
])('a project called %s is shown as %s', (name, words) => {
  expect(projectShown(name)).toBe(words)
})

// In a move the temporary path is left out, on whichever side it stands.
test.each([
  ['not saved: ENOSPC: no space left on device, write', 'not saved: the disk is full: make room there'],
  ["ENOSPC: no space left on device, open '/a, b/c.txt'", 'the disk is full: make room there'],
  ['could not save: no space left on this disk', 'could not save: the disk is full: make room there'],
  ['no space left for words', 'no space left for words'],
  ["EACCES: permission denied, mkdir '/a, b/c'", "the system does not let you use '/a, b/c'"],
  ["EROFS: read-only file system, open '/a'", "the system does not let you use '/a'"],
  ["EACCES: no, rename '/p/.quarn/velloran-tmp/a-1' -> '/p/a'", "the system does not let you use '/p/a'"],
  ["EACCES: no, rename '/p/a' -> '/p/.quarn/velloran-tmp/a-1'", "the system does not let you use '/p/a'"],
])('%s', (said, plain) => {
  expect(systemPlain(said)).toBe(plain)
})

// Only the system's own user can give the folder to root.
test.runIf(process.getuid?.() === 0)('whoever used sudo once hears how to take back what is in their home', () => {
  const home = tempFolder('ann')
  mkdirSync(join(home, '.local'))
  vi.stubEnv('HOME', home)
  // The folder belongs to root, while the process now claims to be user 1000.
  vi.spyOn(process, 'getuid').mockReturnValue(1000)
  const told = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  answer({ ok: false, error: `EACCES: permission denied, mkdir '${home}/.local/share'` }, () => [])
  const said = told.mock.calls.join('')
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  // The refusal set this to 1, which would make the whole test run count as failed.
  process.exitCode = 0
  expect(said).toContain(`sudo chown -R "$(id -un)" ${home}/.local\n`)
})

test('a terminal gets the newest rows, cut to its width, and another program all of them', () => {
  // A screen gets 200 of the 1000 rows and one line about the other 800, so 201. At 20 columns a
  // row keeps 19 characters and the ellipsis.
  const lines = Array.from({ length: 1000 }, (_, at) => `${at} ${'x'.repeat(50)}`)
  expect(rows(lines)).toBe(lines)
  vi.stubGlobal('process', { argv: ['node', 'tool', 'runs'], stdout: { isTTY: true, columns: 20 } })
  const shown = rows(lines)
  expect([shown[0], shown.length, shown.at(-1)]).toEqual([
    `0 ${'x'.repeat(17)}…`,
    201,
    '800 more: `quarn runs | more` shows all',
  ])
  // With the newest last, the line about the rest moves to the top.
  expect(rows(lines, 'last').at(-1)).toMatch(/^999 x/)
  vi.unstubAllGlobals()
})
