import { expect, test } from 'vitest'
import { hookDeadline } from './hook-time-limits.ts'

test.each([
  ['claude-code', 'sessionstart', 25_000],
  ['claude-code', 'Stop', 8000],
  ['codex', 'SessionEnd', 2500],
  ['nobody', 'SessionStart', 8000],
])('a hook of %s at %s has %i ms', (client, event, ms) => {
  expect(hookDeadline(client, event)).toBe(ms)
})
