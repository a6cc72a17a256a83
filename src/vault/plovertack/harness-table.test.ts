import { expect, test } from 'vitest'
import { harnessTable } from './harness-table.ts'

test('the table for documents has a row for each agent', () => {
  const lines = harnessTable().split('\n')
  expect(lines).toHaveLength(18)
  expect(lines[2]).toBe(
    '| Claude Code | `~/.claude/settings.json` | start, prompt, tool, edit | at start | PowerShell |',
  )
  expect(lines[17]).toBe(
    '| Goose | `~/.agents/plugins/mytool/hooks/hooks.json` | nothing (presence only) | never | sh |',
  )
})
