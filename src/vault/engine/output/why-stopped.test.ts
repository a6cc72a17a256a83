/*
 * Pins how engine output is sorted into a cloud copy that is gone, a take-down, and a read that
 * lacks a piece of a save, using near-miss wordings that must not count.
 */
import { describe, expect, test } from 'vitest'
import { lacksPiece, remoteGoneWords, takenDownWords } from './why-stopped.ts'

describe('whether engine output says that the cloud copy is gone', () => {
  // The id may have 32 to 64 hex digits, but at least eight zeros must follow the dash, so "-1234"
  // does not count as gone.
  test.each([
    ['', false],
    ['[Error] this project is not in the cloud', true],
    [`address not found: ${'a'.repeat(32)}-${'0'.repeat(16)}`, true],
    [`Address not found: ${'a'.repeat(64)}-1234`, false],
    ['Not found: x\nand then\nFailed to list repositories', true],
    ['Failed to load repository metadata: main is protected on this project', false],
    ['this project was deleted from the cloud: taken down under our content policy', false],
  ])('%j: %s', (output, gone) => {
    expect(remoteGoneWords(output)).toBe(gone)
  })
})

test('a take-down is told in its own sentence', () => {
  // The sentence is cut at quotes and line ends and then trimmed, so neither the JSON around it
  // nor its padding comes along.
  const line = '{"message":" It was taken down under our Content Policy (spam). ","x":1}'
  expect(takenDownWords(`first\n${line}`)).toBe('It was taken down under our Content Policy (spam).')
  expect(takenDownWords('all is well')).toBeNull()
})

// The fileInfo row has the telltale words only in a file's name, so its tag must keep it from
// counting.
test.each([
  ['[Error] Address not found: 12ab', true],
  ['{"tagName":"log","data":{"level":"error","message":"Address not found: 12ab"}}', true],
  ['{"tagName":"complete","data":{"status":1,"error":{"message":"payload not found"}}}', true],
  ['{"tagName":"fileInfo","data":{"path":"letters/address not found.txt","isFile":true}}', false],
  ['{"tagName":"complete","data":{"status":0,"error":{"message":""}}}', false],
])('%s: %s', (line, lacks) => {
  expect(lacksPiece(`{"tagName":"log","data":{"message":"reading"}}\n${line}\n`)).toBe(lacks)
})
