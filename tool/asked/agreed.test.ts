import { EventEmitter } from 'node:events'
import { createInterface } from 'node:readline/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { agreed } from './agreed.ts'

vi.mock('node:readline/promises')

beforeEach(() => {
  for (const stream of [process.stdin, process.stderr])
    Object.defineProperty(stream, 'isTTY', { value: true, configurable: true })
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  return () => vi.restoreAllMocks()
})

test.each([
  ['', false],
  ['n', false],
  ['yet', false],
  ['y', true],
  [' YES ', true],
])('%j agrees: %s', async (said, agrees) => {
  const terminal = Object.assign(new EventEmitter(), { question: async () => said, close: () => {} })
  vi.mocked(createInterface).mockReturnValue(terminal as never)
  expect(await agreed('everything goes', undefined)).toBe(agrees)
})
