/*
 * Checks names by the rules of Windows on whatever system runs it; near misses such as `com10`
 * must pass.
 */
import { expect, test } from 'vitest'
import { canBeHere } from './disk-names.ts'

test.each([
  ['plans/aux.txt', false],
  ['plans/COM¹.txt', false],
  ['plans/what?.txt', false],
  ['plans/end.', false],
  ['plans/console.txt', true],
  ['plans/com10.txt', true],
  ['план/計画.txt', true],
])('Windows can have a file at %s: %s', (path, can) => expect(canBeHere(path, 'win32')).toBe(can))
