/*
 * Runs real shells in a fresh temporary folder and checks what a step answers, logs and leaves
 * running. Each step's pieces and notes go to one bounded log, which is complete only once the
 * step's ended promise has settled, so tests await that first. Where leftover processes matter,
 * the shell writes a process id into the folder and the test polls until that process is gone. The
 * later tests check how a shell is chosen and how text is prepared for cmd.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { compileModule, startModule } from '../../../test/support/module-process.ts'
import { processAlive } from '../../base/process-alive.ts'
import { boundedLog } from './run-log.ts'
import { runStep } from './run-step.ts'
import { batchText, hasTool, shellArguments, shellOf } from './step-shell.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'run-step-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function start(text: string, shell = '/bin/sh') {
  const log = boundedLog()
  const output = { piece: (_: string, piece: string) => log.add(piece), note: (line: string) => log.add(`${line}\n`) }
  return { ...runStep(shell, text, { folder, env: { PATH: process.env.PATH! } }, output), log }
}

test('a step answers its exit code, with both outputs kept', async () => {
  const step = start('echo out; echo "größe" >&2; exit 3')
  expect(await step.ended).toBe(3)
  expect(step.log.text()).toContain('out\n')
  expect(step.log.text()).toContain('größe\n')
})

test('a shell that is not there is told as one that could not start', async () => {
  // The path has a slash and does not exist, so runStep starts it directly instead of through its
  // /bin/sh guard. The spawn error then gives the note and 127.
  const step = start('true', join(folder, 'none'))
  expect(await step.ended).toBe(127)
  expect(step.log.text()).toMatch(/^could not start: /)
})

// Both make spawn throw before there is a child. The zero character's error has no syscall, so
// fixed words replace a message that would quote the text; E2BIG comes from the system and is told
// as it is.
test.each([
  ['echo \0 secret', /^could not start: its text .* holds a zero character\n$/],
  [`echo ${'x'.repeat(3_000_000)}`, /^could not start: spawn E2BIG\n$/],
])('a step that no system can start is told as such, without its text', async (text, log) => {
  const step = start(text)
  expect(await step.ended).toBe(127)
  expect(step.log.text()).toMatch(log)
})

test('a step that never ends is ended with everything it started', async () => {
  const file = join(folder, 'pid')
  // The sleep is a grandchild of the step's shell, so its end shows that the whole process group
  // was killed.
  const step = start(`sh -c 'sleep 600 & echo $! > pid; wait' & wait`)
  // The redirection creates the file before echo fills it, so existence alone is not enough.
  await vi.waitUntil(() => existsSync(file) && readFileSync(file, 'utf8').trim() !== '', 120_000)
  const child = Number(readFileSync(file, 'utf8'))
  step.kill()
  // A shell ended by a signal has no exit code, and runStep answers 1 for that.
  expect(await step.ended).toBe(1)
  await vi.waitUntil(() => !processAlive(child), 120_000)
})

test('a step ends with its runner, however that ends', async () => {
  const file = join(folder, 'pid')
  const program = compileModule(`
    import { runStep } from './src/vault/actions/run-step.ts'
    const where = { folder: ${JSON.stringify(folder)}, env: { PATH: process.env.PATH } }
    runStep('/bin/sh', 'echo $$ > pid; sleep 600', where, { piece() {}, note() {} })`)
  const runner = startModule(program)
  await vi.waitUntil(() => existsSync(file) && readFileSync(file, 'utf8').trim() !== '', 120_000)
  // SIGKILL lets no exit handler run in the runner, so only the guard process, whose pipe closes,
  // can end the step.
  runner.kill('SIGKILL')
  await vi.waitUntil(() => !processAlive(Number(readFileSync(file, 'utf8'))), 120_000)
})

// The first two keep the output pipes open, so the step ends only after the wait for late output.
// The second also leaves the process group, so a kill of the group misses it. The third holds no
// pipe.
test.each(['sleep 600', 'setsid sleep 600', 'sleep 600 >/dev/null 2>&1'])(
  'what a step leaves running by "%s &" neither holds the run nor outlives it',
  async program => {
    const step = start(`${program} & echo $! > pid`)
    expect(await step.ended).toBe(0)
    await vi.waitUntil(() => !processAlive(Number(readFileSync(join(folder, 'pid'), 'utf8'))), 120_000)
  },
)

test('much output keeps its beginning and its end, in little memory', async () => {
  const step = start('echo first; head -c 50000000 /dev/zero | tr "\\0" x; echo; echo last')
  expect(await step.ended).toBe(0)
  const text = step.log.text()
  expect(text.length).toBeLessThan(3_500_100)
  expect(text).toMatch(/^first\nx+\n\.\.\. \(the middle of this log was not kept\) \.\.\.\nx+\nlast\n$/)
  expect(process.memoryUsage().heapUsed).toBeLessThan(100_000_000)
})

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
  // With /s, cmd strips the first and last quote after /c, which leaves echo "a b" intact.
  expect(shellArguments('C:\\Windows\\cmd.exe', 'echo "a b"').args).toEqual(['/d', '/s', '/c', '"echo "a b""'])
})

// A batch file started without call never returns to the one that named it. After a caret or
// inside quotes, npm is only an argument and stays as it is.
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
  // Put into a shell command unquoted, this name would succeed through its second half.
  expect(await hasTool('sh; true')).toBe(false)
  expect(await hasTool('no-such-tool')).toBe(false)
})
