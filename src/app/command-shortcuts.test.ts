/*
 * Checks the line handed to the command interpreter, with and without a terminal.
 */
import { expect, test } from 'vitest'
import { shortcutLine } from './command-shortcuts.ts'

const command = '"C:\\a b\\x.exe" "one; two"'
// `C:\` gets a second backslash, or its last one would escape the closing quote. Windows Terminal
// splits commands at `;`, hence `\;`.
test.each([
  [{ showTerminal: false }, 'C:\\', undefined, `"${command}"`],
  [{}, 'C:\\', undefined, `start "" cmd /d /s /k "${command}"`],
  [{}, 'C:\\', 'C:\\wt.exe', 'start "" "C:\\wt.exe" -w -1 -d "C:\\\\" cmd /d /k "C:\\a b\\x.exe" "one\\; two"'],
  [{}, 'C:\\a b', 'C:\\wt.exe', 'start "" "C:\\wt.exe" -w -1 -d "C:\\a b" cmd /d /k "C:\\a b\\x.exe" "one\\; two"'],
  [{ command: '  ' }, 'C:\\', undefined, undefined],
])('a shortcut like %j in %s with the terminal %s', (more, folder, terminal, line) => {
  expect(shortcutLine({ id: 'x', command, ...more }, folder, terminal)).toBe(line)
})
