import { expect, test } from 'vitest'
import { jsonText, shown } from './answer.ts'

test.each([
  ['notes/ü "new".txt', 'notes/ü "new".txt'],
  ['two\nlines', '"two\\nlines"'],
  ['two\u2028lines', '"two\\u2028lines"'],
  ['\x1b[2Jclears', '"\\u001b[2Jclears"'],
  ['\u009b2Jclears', '"\\u009b2Jclears"'],
  ['turned\u202efdp.exe', '"turned\\u202efdp.exe"'],
])('the name %j is shown as %s', (name, told) => {
  expect(shown(name)).toBe(told)
})

test('JSON for scripts steers no terminal and reads as what was given', () => {
  const given = { path: '\u009b2J\x7f\u2066a' }
  expect(jsonText(given)).toBe('{"path":"\\u009b2J\\u007f\\u2066a"}')
  expect(JSON.parse(jsonText(given))).toEqual(given)
})
