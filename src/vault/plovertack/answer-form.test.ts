import { expect, test } from 'vitest'
import { shape } from './answer-form.ts'
import { parseEvent } from './hook-event.ts'

const NEWS = { context: ' news ' }
const BOTH = { context: 'news', message: 'hello' }
const claude = (event: string, more: object = {}) =>
  JSON.stringify({ hookSpecificOutput: { hookEventName: event, additionalContext: 'news' }, ...more })

test.each([
  ['claude-code', 'SessionStart', NEWS, 'news'],
  ['claude-code', 'SessionStart', BOTH, claude('SessionStart', { systemMessage: 'hello' })],
  ['claude-code', 'SessionEnd', BOTH, '{"systemMessage":"hello"}'],
  ['codex', 'Stop', NEWS, ''],
  ['codex', 'PostToolUse', NEWS, claude('PostToolUse')],
  ['devin', 'SessionStart', BOTH, claude('SessionStart')],
  ['junie', 'SessionStart', NEWS, ''],
  ['copilot', 'PostToolUse', NEWS, '{"additionalContext":"news"}'],
  ['cursor', 'postToolUse', NEWS, '{"additional_context":"news"}'],
  ['cursor', 'afterFileEdit', BOTH, ''],
  ['hermes', 'pre_llm_call', NEWS, '{"context":"news"}'],
  ['antigravity', 'PreInvocation', NEWS, '{"injectSteps":[{"systemMessage":{"systemMessage":"news"}}]}'],
  ['kiro', 'agentSpawn', NEWS, 'news'],
  ['opencode', 'chat.system', NEWS, 'news'],
  ['goose', 'SessionStart', BOTH, ''],
  ['claude-code', 'UserPromptSubmit', { context: ' \n' }, ''],
])('%s at %s is told %j as %j', (harness, name, answer, text) => {
  const payload = { tool_name: 'Edit', tool_input: { file_path: '/a' } }
  expect(shape(parseEvent(harness, name, payload, { env: {} })!, answer)).toBe(text)
})

test('a long answer is cut, and says so', () => {
  const event = { harness: 'kiro', kind: 'start', event: 'SessionStart' } as const
  expect(shape(event, { context: 'x'.repeat(9500) })).toBe('x'.repeat(9500))
  expect(shape(event, { context: 'x'.repeat(9501) })).toBe(`${'x'.repeat(9440)}\n(cut at 9500 characters)`)
  expect(shape(event, { context: 'x'.repeat(51) }, { cap: 50 })).toBe('\n(cut at 50 characters)')
  expect(shape(event, { context: 'cut \ud83d in half, \u{1f600} whole' })).toBe('cut  in half, \u{1f600} whole')
  expect(shape({ ...event, harness: 'nobody' }, { context: 'x' })).toBe('')
})
