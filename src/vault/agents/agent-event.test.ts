import { expect, test } from 'vitest'
import { capped, normalize } from './agent-event.ts'

test('only a transcript of lines is read', () => {
  const told = (transcript_path: string) => normalize('claude-code', 'Stop', { cwd: '/p', transcript_path })
  expect(told('/t.JSONL')).toMatchObject({ client: 'claude-code', transcript: '/t.JSONL' })
  expect(told('/t.json')).not.toHaveProperty('transcript')
})

test('an answer holds as many lines as the agent takes, and says how many it left out', () => {
  expect(capped('head', [], 'more')).toBe('')
  const lines = Array.from({ length: 100 }, (_, n) => `${n} ${'x'.repeat(200)}`)
  const told = capped('head', lines, 'run `quarn since`').split('\n')
  expect(told.slice(0, -1)).toEqual(['head', ...lines.slice(0, 45)])
  expect(told.at(-1)).toBe('(55 more not shown: run `quarn since`)')
  const endless = `- tags on ${'x'.repeat(10_000)}: none now`
  expect(capped('head', ['one', endless, 'two'], 'more')).toBe('head\none\ntwo\n(1 more not shown: more)')
  expect(capped('head', lines, 'more', ['a warning']).split('\n').slice(-2)).toEqual([
    'a warning',
    '(55 more not shown: more)',
  ])
})
