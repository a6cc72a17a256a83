import { expect, test } from 'vitest'
import { compareTexts } from './compare-texts.ts'

test('texts that are made to be slow to compare are compared as far as the time allows', () => {
  const text = (seed: number) => {
    const letters = Array.from({ length: 400_000 }, () => {
      seed = (seed * 48_271) % 2_147_483_647
      return seed % 2 === 0 ? 'a' : 'b'
    })
    return letters.join(' ').replace(/(.{7999}) /g, '$1\n')
  }
  const [before, after] = [text(1), text(2)]
  const start = performance.now()
  const lines = compareTexts(before, after).flatMap(part => ('changed' in part ? part.changed : []))
  expect(performance.now() - start).toBeLessThan(10_000)
  const whole = (side: 'was' | 'is') =>
    lines.flatMap(line => line[side]?.map(({ text }) => text).join('') ?? []).join('\n')
  expect([whole('was') === before, whole('is') === after]).toEqual([true, true])
})
