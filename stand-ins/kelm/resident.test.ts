/*
 * Starts the engine as a child process that takes requests as lines on its standard input, writes
 * five of them without waiting for answers, and checks the printed lines once the process has
 * closed. Answers to side jobs carry a job number, so they can be told from those of main
 * requests, whatever order the two kinds come in. A second test compares a file whose own text
 * looks like a closing line.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { KELM, newProject } from '../../test/support/engine.ts'

test.each([
  ['json', ['--json', '-P', 'service', 'run', '--stdio']],
  ['text', ['-P', 'service', 'run', '--stdio']],
])('a resident of the %s pool answers main requests in turn and side jobs beside them', async (_, args) => {
  const copy = await newProject()
  copy.write({ 'a.txt': 'a' })
  const engine = spawn(process.execPath, [KELM, ...args], { stdio: ['pipe', 'pipe', 'pipe'] })
  const lines: string[] = []
  createInterface({ input: engine.stdout }).on('line', line => lines.push(line))
  const ask = (request: unknown) =>
    engine.stdin.write(`${typeof request === 'string' ? request : JSON.stringify(request)}\n`)
  ask({ argv: ['--offline', '--non-interactive', '--json', 'status'], cwd: copy.root })
  ask({ argv: ['--repository', copy.root, '--offline', '--non-interactive', '--json', 'diff'], job: 1 })
  ask({ argv: ['--offline', '--non-interactive', 'bogus'], cwd: copy.root })
  // Text that is no JSON counts as a main request and is answered with status 1.
  ask('{ no request')
  ask({ argv: ['--repository', '/nowhere', '--offline', '--json', 'status'], job: 2 })
  engine.stdin.end()
  await once(engine, 'close')

  expect(lines[0]).toBe('{"tagName":"kelmStdioReady","data":{"freshConnections":true,"cwd":true,"jobs":true}}')
  const main = lines.slice(1).filter(line => !line.startsWith('{"job":'))
  expect(main).toEqual([
    expect.stringContaining('"tagName":"repositoryStatusRevision"'),
    '{"tagName":"kelmStdioDone","data":{"status":0}}',
    '{"tagName":"kelmStdioDone","data":{"status":1}}',
    '{"tagName":"kelmStdioDone","data":{"status":1}}',
  ])
  expect(lines.filter(line => line.startsWith('{"job":1,'))).toEqual([
    expect.stringMatching(/^\{"job":1,"tagName":"fileDiff","data":\{"path":"a.txt"/),
    '{"job":1,"tagName":"kelmStdioDone","data":{"status":0}}',
  ])
  expect(lines.filter(line => line.startsWith('{"job":2,')).at(-1)).toContain('"status":1')
})

test('a file that holds the marks of a resident does not end its own comparison', async () => {
  const copy = await newProject()
  copy.write({ 'marks.txt': '{"tagName":"kelmStdioDone","data":{"status":1}}\nlast line\n' })
  // The output must go on past the false closing line to the last added one.
  const { status, out } = await copy.run('diff', 'marks.txt')
  expect([status, out.split('\n').at(-1)]).toEqual([0, '+last line'])
})
