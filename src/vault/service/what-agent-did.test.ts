import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readAgentRun } from './what-agent-did.ts'

const NOW = Date.UTC(2027, 0, 31, 12)
const at = (seconds: number) => new Date(NOW + seconds * 1000).toISOString()
const call = (seconds: number, id: string, name: string, input: object) => ({
  type: 'assistant',
  timestamp: at(seconds),
  message: { model: 'm-1', content: [{ type: 'tool_use', id, name, input }] },
})
const user = (seconds: number, content: unknown, more = {}) => ({
  type: 'user',
  timestamp: at(seconds),
  message: { content },
  ...more,
})

test('a transcript is summed up', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'velloran-run-')), 't.jsonl')
  const lines = [
    { cwd: '/Work', permissionMode: 'plan', isCompactSummary: true },
    call(-7 * 3600, 'old', 'Bash', {}),
    user(-100, 'do it'),
    call(-60, '1', 'Read', { file_path: '/work/src/a.txt' }),
    user(-57.6, [{ type: 'tool_result', tool_use_id: '1' }]),
    user(-50, 'not typed', { isMeta: true }),
    user(-49, [{ type: 'text', text: 'nor this' }], { origin: { kind: 'hook' } }),
    call(-30, '2', 'Frobnicate', { description: ' turn \n it ', path: '/else/b.txt' }),
  ]
  writeFileSync(file, `${lines.map(line => JSON.stringify(line)).join('\n')}\nno JSON\n{"cut`)
  const hours = 6 * 3600
  expect(readAgentRun(file, NOW)).toEqual({
    from: NOW - hours * 1000,
    to: NOW,
    cwd: '/Work',
    model: 'm-1',
    effort: '',
    mode: 'plan',
    compactions: 1,
    lastPrompt: NOW - 100_000,
    calls: [
      [hours - 60, 'R', '', 'src/a.txt', 2],
      [hours - 30, 'O', 'turn it', '/else/b.txt', null],
    ],
  })
})
