import { expect, test } from 'vitest'
import { checkMark, holds, markName } from './harness.ts'

test.each(['--abcd', '--_abcde', '-mytool', '--hooks', '--TRUE', 'mytool', '--my tool'])('%s is no mark', mark => {
  expect(() => checkMark(mark)).toThrow(`plovertack: "${mark}" cannot be a mark`)
})

test('a mark is found as a word of its own', () => {
  expect(checkMark('--mytool-hook')).toBe('--mytool-hook')
  expect(holds('run --velloran-hooks --velloran-hook', '--velloran-hook')).toBe(true)
  expect(holds('run --velloran-hooks x--velloran-hook', '--velloran-hook')).toBe(false)
  expect(holds('"--a.b"', '--a.b')).toBe(true)
  expect(holds('"--axb"', '--a.b')).toBe(false)
  expect(markName('--my tool!')).toBe('my-tool-')
  expect(markName('--')).toBe('plovertack')
})
