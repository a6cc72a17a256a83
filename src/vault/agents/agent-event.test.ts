import { expect, test } from 'vitest'
import { normalize } from './agent-event.ts'

test('only a transcript of lines is read', () => {
  const told = (transcript_path: string) => normalize('claude-code', 'Stop', { cwd: '/p', transcript_path })
  expect(told('/t.JSONL')).toMatchObject({ client: 'claude-code', transcript: '/t.JSONL' })
  expect(told('/t.json')).not.toHaveProperty('transcript')
})
