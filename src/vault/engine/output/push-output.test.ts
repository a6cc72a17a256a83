/*
 * Checks that a push's totals add up; a line without a size adds only fragments.
 */
import { expect, test } from 'vitest'
import { pushRun } from './push-output.ts'

test('what was pushed is summed over the output', () => {
  const out = 'Pushed 3 fragment(s), 1.5 KiB\nelse\nPushed 2 fragment(s)\n'
  expect(pushRun({ ok: true, out }).sent).toEqual({ fragments: 5, bytes: 1536 })
})
