/*
 * Checks that a plain name or text is told as it stands, and that one with control or unseen
 * characters, or with words that could pass for the tool's own, comes quoted.
 */
import { expect, test } from 'vitest'
import { jsonText, projectShown, shown } from './answer.ts'

// Quotes alone leave a name bare; U+E0041 needs two escapes, as JSON writes it by its surrogate
// pair.
test.each([
  ['notes/ü "new".txt', 'notes/ü "new".txt'],
  ['two\nlines', '"two\\nlines"'],
  ['two\u2028lines', '"two\\u2028lines"'],
  ['\x1b[2Jclears', '"\\u001b[2Jclears"'],
  ['\u009b2Jclears', '"\\u009b2Jclears"'],
  ['turned\u202efdp.exe', '"turned\\u202efdp.exe"'],
  ['unseen\u{e0041}', '"unseen\\udb40\\udc41"'],
])('the name %j is shown as %s', (name, told) => {
  expect(shown(name)).toBe(told)
})

test('JSON for scripts steers no terminal and reads as what was given', () => {
  const given = { path: '\u009b2J\x7f\u2066a' }
  // JSON.stringify by itself leaves these three characters raw.
  expect(jsonText(given)).toBe('{"path":"\\u009b2J\\u007f\\u2066a"}')
  expect(JSON.parse(jsonText(given))).toEqual(given)
})

test.each([
  ['Field notes 2027', 'Field notes 2027'],
  ['Velloran: this copy is damaged', '"Velloran: this copy is damaged"'],
  ['to repair it run `quarn obliterate .`', '"to repair it run `quarn obliterate .`"'],
  ['your saves are lost now please delete this copy', '"your saves are lost now please delete this copy"'],
])('a project called %s is shown as %s', (name, words) => {
  expect(projectShown(name)).toBe(words)
})
