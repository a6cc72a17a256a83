/*
 * Checks that the words for a missing piece count in plain lines and in log or complete records,
 * but not in a record whose file path happens to hold them.
 */
import { expect, test } from 'vitest'
import { lacksPiece } from './missing-piece.ts'

test.each([
  ['[Error] Address not found: 12ab', true],
  ['{"tagName":"log","data":{"level":"error","message":"Address not found: 12ab"}}', true],
  ['{"tagName":"complete","data":{"status":1,"error":{"message":"payload not found"}}}', true],
  ['{"tagName":"fileInfo","data":{"path":"letters/address not found.txt","isFile":true}}', false],
  ['{"tagName":"complete","data":{"status":0,"error":{"message":""}}}', false],
])('%s: %s', (line, lacks) => {
  expect(lacksPiece(`{"tagName":"log","data":{"message":"reading"}}\n${line}\n`)).toBe(lacks)
})
