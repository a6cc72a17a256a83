import { expect, test } from 'vitest'
import { runLogBook } from './write-run-log.ts'

test('a secret stands in no log, also when it comes in halves while the other stream writes', () => {
  const book = runLogBook(['s3cret-value'])
  book.note('$ use s3cret-value')
  const output = book.stepOutput()
  for (const [stream, text] of [
    ['out', 's3cret-'],
    ['err', 'a warning\n'],
    ['out', 'value\n'],
  ] as const)
    output.piece(stream, text)
  output.end()
  expect(book.text()).toBe('$ use ***\na warning\n***\n')
})
