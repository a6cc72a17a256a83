import { expect, test } from 'vitest'
import { batchText } from './batch-file.ts'
import { hasTool, shellArguments, shellOf } from './step-shell.ts'

const WINDOWS = { ComSpec: 'C:\\Windows\\cmd.exe', ProgramFiles: 'C:\\Programs' }

test.each([
  [undefined, 'linux', '/bin/sh'],
  ['sh', 'darwin', '/bin/sh'],
  ['bash', 'linux', 'bash'],
  ['pwsh', 'win32', null],
  [undefined, 'win32', 'C:\\Windows\\cmd.exe'],
  // Without Git for Windows there is none.
  ['bash', 'win32', null],
] as const)('the shell %s on %s is %s', (shell, platform, program) => {
  expect(shellOf(shell, WINDOWS, platform)).toBe(program)
})

test('cmd gets the text between quotes of its own, which it takes off', () => {
  expect(shellArguments('C:\\Windows\\cmd.exe', 'echo "a b"').args).toEqual(['/d', '/s', '/c', '"echo "a b""'])
})

test.each([
  ['npm ci\nnode x.js', 'call npm ci\r\nnode x.js'],
  [
    'cd app && npm ci\r\nif exist a (\n  "my build.cmd"\n)',
    'cd app && call npm ci\r\nif exist a (\r\n  call "my build.cmd"\r\n)',
  ],
  ['node x ^\nnpm\necho "a & npm"', 'node x ^\r\nnpm\r\necho "a & npm"'],
])('of several lines for cmd, those below a batch file run too: %j', (text, lines) => {
  const isBatch = (program: string) => ['npm', 'my build.cmd'].includes(program)
  expect(batchText(text, isBatch)).toBe(`@echo off & %SystemRoot%\\System32\\chcp.com 65001 >nul\r\n${lines}\r\n`)
})

test('a tool is looked for by its name, which is never run', async () => {
  expect(await hasTool('sh')).toBe(true)
  expect(await hasTool('sh; true')).toBe(false)
  expect(await hasTool('no-such-tool')).toBe(false)
})
