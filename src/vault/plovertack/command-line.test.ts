import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { commandLine, lineFor, quoteArg } from './command-line.ts'

test.each([
  ['share', 'share', 'share', 'share', 'share'],
  ["it's here", "'it'\\''s here'", "'it''s here'", `"it's here"`, `"it's here"`],
  ['it’s here', "'it’s here'", "'it’’s here'", '"it’s here"', '"it’s here"'],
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

const PROGRAM = `process.exitCode = 3
process.stdin.on('data', event => console.log(JSON.stringify([...process.argv.slice(2), String(event)])))`

test.each([
  process.platform === 'win32'
    ? (['cmd', ['a b', 'x&y', '']] as const)
    : (['bash', ['a b', '$HOME', "'", '', 'x;y']] as const),
  ['win-any', ['a b', 'x;y&z', '']] as const,
])('a line for %s gives its program all words and its input, and ends well once that is gone', (shell, given) => {
  const folder = mkdtempSync(join(tmpdir(), "it's a "))
  try {
    const program = join(folder, 'my tool.cjs')
    const line = commandLine([process.execPath, program, ...given], shell)
    const run = () => spawnSync(line, { shell: true, encoding: 'utf8', input: 'event' })
    expect(run()).toMatchObject({ status: 0, stdout: '', stderr: '' })
    writeFileSync(program, PROGRAM)
    expect(run()).toMatchObject({ status: 3, stdout: `${JSON.stringify([...given, 'event'])}\n` })
  } finally {
    rmSync(folder, { recursive: true })
  }
})

const TOOL = ['C:\\node.exe', 'C:\\My T\\cli.cjs', 'hook']

test.each([
  [['tool', 'hook'], 'bash', 'command -v tool >/dev/null 2>&1 || exit 0; tool hook'],
  [
    ['/usr/bin/env', 'A=1', '/opt/run', '/opt/cli.py', 'cli.py'],
    'bash',
    'test -x /usr/bin/env && test -x /opt/run && test -f /opt/cli.py || exit 0; /usr/bin/env A=1 /opt/run /opt/cli.py cli.py',
  ],
  [['/usr/bin/env', '-S', 'tool'], 'bash', 'test -x /usr/bin/env || exit 0; /usr/bin/env -S tool'],
  [TOOL, 'cmd', 'if exist C:\\node.exe if exist "C:\\My T\\cli.cjs" C:\\node.exe "C:\\My T\\cli.cjs" hook'],
  [
    TOOL,
    'powershell',
    "if (!(Test-Path -LiteralPath 'C:\\node.exe')) { exit 0 }; if (!(Test-Path -LiteralPath 'C:\\My T\\cli.cjs')) { exit 0 }; & 'C:\\node.exe' 'C:\\My T\\cli.cjs' hook",
  ],
  [['/opt/tool', 'hook'], 'split', '/opt/tool hook'],
] as const)('the programs of %j are looked for first by %s', (words, shell, line) => {
  expect(commandLine([...words], shell)).toBe(line)
})

test('a line is written for the shell that the agent has on this system', () => {
  const target = { command: ['/opt/tool'], mark: '--mytool-hook' }
  const on = (platform: string) => lineFor(target, 'cursor', 'stop', { home: '/', env: {}, platform }, 'powershell')
  expect(on('win32')).toContain('& /opt/tool cursor stop --mytool-hook')
  expect(on('darwin')).toBe('test -x /opt/tool || exit 0; /opt/tool cursor stop --mytool-hook')
})
