import { expect, test } from 'vitest'
import { plainDeep, plainText, visibleText } from './plain-text.ts'

test.each([
  ['\x1b[31mred\x1b[0m', 'red'],
  ['\x1b]0;a title\nover lines\x07text', 'text'],
  ['\x1b]8;;https://host\x1b\\link\x1b]8;;\x1b\\', 'link'],
  ['\x1bPqdata\x1b\\after', 'after'],
  ['a\x1b(Bb\x1b', 'aBb'],
  ['\x1b]no end \x1bPnor here\x07 but \x1b]0;t\x07one', ' but one'],
  ['\x1b[5]kept\x07', 'kept'],
  ['\x1b_no end\x07 at all', 'no end at all'],
  ['one\r\ntwo\rthree\tfour', 'one\ntwothree\tfour'],
  ['safe\u202egnp.exe\u2066', 'safegnp.exe'],
  ['fine\u{e0070}\u{e0075}\u{e0073}\u{e0068}.txt', 'fine.txt'],
  [
    '\u{1f3f4}\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}',
    '\u{1f3f4}\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}',
  ],
  [12, ''],
])('%j is shown as %j', (given, shown) => {
  expect(plainText(given)).toBe(shown)
})

test('text to be judged hides nothing', () => {
  expect(visibleText('make #\x1b]\r\nwipe\n#\x07\tone\rtwo \u202e')).toBe(
    'make #\\u001b]\nwipe\n#\\u0007\tone\\u000dtwo \\u202e',
  )
  const england = '\u{1f3f4}\u{e0067}\u{e0062}\u{e0065}\u{e006e}\u{e0067}\u{e007f}'
  expect(visibleText(`agent "sum up\u{e0021}" ${england}`)).toBe(`agent "sum up\\udb40\\udc21" ${england}`)
})

test('every text inside a value is made plain and the shape stays', () => {
  const given = { list: [{ text: '\x1b[1mbold' }, 3, null], 'k\x07': true }
  expect(plainDeep(given)).toEqual({ list: [{ text: 'bold' }, 3, null], 'k\x07': true })
})

test('a long text of strings that never end costs no more than any other', () => {
  const start = performance.now()
  expect(plainText('\x1b]\x1bP'.repeat(200_000))).toBe('')
  expect(performance.now() - start).toBeLessThan(5000)
})
