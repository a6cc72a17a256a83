import { execFileSync } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { commandLine, guard, lineFor, quoteArg } from './command-line.ts'

test.each([
  ['share', 'share', 'share', 'share', 'share'],
  ["it's here", "'it'\\''s here'", "'it''s here'", `"it's here"`, `"it's here"`],
  ['C:\\T\\a.exe', "'C:\\T\\a.exe'", "'C:\\T\\a.exe'", 'C:\\T\\a.exe', 'C:/T/a.exe'],
  ['C:\\My T\\a.exe', "'C:\\My T\\a.exe'", "'C:\\My T\\a.exe'", '"C:\\My T\\a.exe"', '"C:/My T/a.exe"'],
  ['', "''", "''", '""', '""'],
  ['50%', '50%', '50%', '"50%"', '"50%"'],
  ['a"$`b', `'a"$\`b'`, `'a"$\`b'`, '"a$`b"', '"ab"'],
])('%j is quoted for each shell', (word, sh, powershell, cmd, any) => {
  expect(quoteArg(word, 'bash')).toBe(sh)
  expect(quoteArg(word, 'split')).toBe(sh)
  expect(quoteArg(word, 'powershell')).toBe(powershell)
  expect(quoteArg(word, 'cmd')).toBe(cmd)
  expect(quoteArg(word, 'win-any')).toBe(any)
})

test('sh runs the line with its words as they were, and ends well when the program is gone', () => {
  const folder = mkdtempSync(join(tmpdir(), "it's a "))
  try {
    const program = join(folder, 'my tool')
    const words = [program, 'a b', '$HOME', "'", '', 'x;y']
    const run = () => execFileSync('sh', ['-c', commandLine(words, 'bash', 'linux')], { encoding: 'utf8' })
    expect(run()).toBe('')
    writeFileSync(program, '#!/bin/sh\nprintf "[%s]" "$@"\n')
    chmodSync(program, 0o755)
    expect(run()).toBe("[a b][$HOME]['][][x;y]")
  } finally {
    rmSync(folder, { recursive: true })
  }
})

test.each([
  [['tool', 'hook'], 'command -v tool >/dev/null 2>&1 || exit 0; '],
  [
    ['/usr/bin/env', 'A=1', '/opt/run', '/opt/cli.py', 'cli.py'],
    'test -x /usr/bin/env && test -x /opt/run && test -f /opt/cli.py || exit 0; ',
  ],
  [['/usr/bin/env', '-S', 'tool'], 'test -x /usr/bin/env || exit 0; '],
])('the programs of %j are looked for first', (words, tests) => {
  expect(guard(words, 'bash', 'linux')).toBe(tests)
  expect(guard(words, 'bash', 'win32')).toBe('')
  expect(guard(words, 'split', 'linux')).toBe('')
})

test('a line is written for the shell that the agent has on this system', () => {
  const target = { command: ['/opt/tool'], mark: '--mytool-hook' }
  const on = (platform: string) => lineFor(target, 'cursor', 'stop', { home: '/', env: {}, platform }, 'powershell')
  expect(on('win32')).toBe('& /opt/tool cursor stop --mytool-hook')
  expect(on('darwin')).toBe('test -x /opt/tool || exit 0; /opt/tool cursor stop --mytool-hook')
})
