/*
 * Checks that a bounded step which ends, hangs or fails lets the start go on, by the lines it
 * logs.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { bootBounded } from './boot-steps.ts'

const said: string[] = []
for (const level of ['log', 'error'] as const) {
  // Times differ from run to run: "after 20ms" is kept as "after _ms".
  vi.spyOn(console, level).mockImplementation((...values) => void said.push(values.join(' ').replace(/\d+ms/g, '_ms')))
}
// Emptied in place, as the spies go on adding to this array.
afterEach(() => void said.splice(0))

test.each([
  ['ends in time', async () => 1, ['[boot] +_ms step finished in _ms']],
  [
    'hangs',
    () => new Promise(() => {}),
    ['[boot] step TIMED OUT after _ms, continuing without it', '[boot] +_ms step finished in _ms'],
  ],
  ['fails', () => Promise.reject(new Error('no')), ['[boot] step threw after _ms: Error: no']],
])('a step that %s does not stop the start', async (_what, step, lines) => {
  await bootBounded('step', 20, step)
  expect(said).toEqual(lines)
})
