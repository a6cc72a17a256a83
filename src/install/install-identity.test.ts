/*
 * Tries the choice of an install's identity against real files in temp folders. The paths go
 * straight to `identityFrom`, so the record that `identity()` remembers plays no part and needs no
 * reset between cases.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { identityFrom, REAL, VESK } from './install-identity.ts'

function fileWith(text: string): string {
  const file = join(tempFolder(), 'identity.json')
  writeFileSync(file, text)
  return file
}

test('the first identity file found decides, and none means the ordinary install', () => {
  expect(identityFrom([])).toBe(REAL)
  // An empty path is skipped unread, and ENOENT counts as no file.
  expect(identityFrom(['', join(tempFolder(), 'missing.json')])).toBe(REAL)
  // Parsing `broken` would throw, so this also shows that later candidates are never read.
  expect(identityFrom([fileWith('{"identity":"vesk"}'), fileWith('broken')])).toBe(VESK)
  expect(identityFrom([fileWith('{ "more": 1, "identity": "vesk" }')])).toBe(VESK)
})

test.each([
  ['{"identity":"Vesk"}', `: the install's identity names "Vesk"; only "vesk" may be written there`],
  ['{}', `: the install's identity names undefined; only "vesk" may be written there`],
  ['null', `: the install's identity names undefined; only "vesk" may be written there`],
  ['', ": the install's identity is not JSON"],
  ['\ufeff{"identity":"vesk"}', ": the install's identity is not JSON"],
])('an identity file holding %j stops the start', (text, words) => {
  const file = fileWith(text)
  expect(() => identityFrom([file])).toThrow(`${file}${words}`)
})

test('an identity file that cannot be read stops the start', () => {
  const folder = join(tempFolder(), 'identity.json')
  // A folder fails to read with a code other than ENOENT, so it is not taken for absent.
  mkdirSync(folder)
  expect(() => identityFrom([folder])).toThrow("the install's identity cannot be read (")
})
