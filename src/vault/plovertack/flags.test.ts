import { expect, test } from 'vitest'
import { flags } from './flags.ts'

test('flags are told from words', () => {
  const { options, rest } = flags(['list', '--only', 'a', '--odd=1=2', '--markdown', '-x', '--', '--mark'])
  expect(Object.fromEntries(options)).toEqual({ only: 'a', odd: '1=2', markdown: 'true' })
  expect(rest).toEqual(['list', '-x', '--mark'])
  expect(() => flags(['--only'])).toThrow('--only needs a value')
  expect(() => flags(['--mark', '--'])).toThrow('--mark needs a value')
  expect(() => flags(['--odd'])).toThrow('unknown flag --odd')
  expect(() => flags(['--mark=x'])).toThrow('cannot be a mark')
})
