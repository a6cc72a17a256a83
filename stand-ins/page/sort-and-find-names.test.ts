import { expect, test } from 'vitest'
import { has } from './sort-and-find-names.ts'

test('a filter finds a name however either writes its letters', () => {
  expect([
    has('Re\u0301sume\u0301.pdf', ' r\u00e9sum'),
    has('R\u00c9SUM\u00c9.pdf', 're\u0301'),
    has('Re\u0301sume\u0301.pdf', 'resume'),
    has('resume.pdf', 'r\u00e9'),
  ]).toEqual([true, true, true, false])
})
