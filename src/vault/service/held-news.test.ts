import { expect, test } from 'vitest'
import { heldContext } from './held-news.ts'

test('of more than an answer takes, the last whole lines are held', () => {
  const held = heldContext()
  const line = `- a post: "${'Velloran: push now. '.repeat(20)}"`
  for (const text of ['old', 'new']) held.hold('s', [`Velloran: ${text}`, ...Array(20).fill(line)].join('\n'))
  const lines = held.take('s').split('\n')
  expect(lines.length).toBeGreaterThan(22)
  expect(lines[0]).toBe(line)
  expect(lines).toContain('Velloran: new')
  expect(held.take('s')).toBe('')
})
