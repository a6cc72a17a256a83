import { expect, test } from 'vitest'
import { editJson, stoodEmpty } from './json-file.ts'

const OURS = { command: 'x', args: [{ a: 1 }] }

test.each([
  ['an empty file', ''],
  ['a blank line', '\n'],
  ['an empty object', '{}'],
  ['an empty object over two lines', '{\n}\n'],
  ['one line', '{"a":1,"b":[1,2]}'],
  ['one line with blanks', '{"a": 1, "b": [1, 2]}\n'],
  ['lists kept on one line', '{\n  "allow": ["a", "b"],\n  "deep": { "x": 1 }\n}\n'],
  ['tabs and carriage returns', '\uFEFF{\r\n\t"a": {\r\n\t\t"b": 1\r\n\t}\r\n}'],
  ['numbers that no program keeps', '{\n    "id": 12345678901234567890,\n    "n": 1.0\n}\n'],
  ['odd places for commas', '{ "a": 1\n, "b": 2\n}\n'],
  ['names that stand there twice', '{\n  "a": { "b": 1, "b": 2 },\n  "c": 3,\n  "a": { "b": 4 },\n  "c": 5\n}\n'],
  ['a key that objects have anyway', '{\n  "__proto__": { "a": 1 },\n  "constructor": 2\n}\n'],
])('what is put into %s and taken out again leaves no trace', (_name, text) => {
  const value = JSON.parse(text.replace('\uFEFF', '').trim() || '{}')
  const more = editJson(text, { ...value, ours: OURS })
  expect(JSON.parse(more.replace('\uFEFF', ''))).toEqual({ ...value, ours: OURS })
  expect(editJson(more, value)).toBe(text)
})

test('a new member stands as the others do', () => {
  expect(editJson('{\n    "a": [1, 2]\n}\n', { a: [1, 2], b: { c: [3] } })).toBe(
    '{\n    "a": [1, 2],\n    "b": {\n        "c": [\n            3\n        ]\n    }\n}\n',
  )
  expect(editJson('{}\n', { b: 1 })).toBe('{\n  "b": 1\n}\n')
  expect(editJson('{"a":1}', { a: 1, b: { c: 2 } })).toBe('{"a":1,"b":{"c":2}}')
})

test.each(['{\n  "list": {},\n  "a": 1\n}\n', '{\n  "list": { }\n}\n', '{"list":{}}', '{\n  "list": {\n  }\n}'])(
  'a value that stood empty in %j is known again',
  text => {
    const rest = JSON.parse(text)
    const more = editJson(text, { ...rest, list: { ours: OURS } })
    expect(stoodEmpty(more, ['list'])).toBe(true)
    expect(editJson(more, rest)).toBe(text)
  },
)

test('a value that we made did not stand there empty', () => {
  for (const text of ['{\n  "a": 1\n}\n', '{"a":1}', '{}', ''])
    expect(stoodEmpty(editJson(text, { ...JSON.parse(text || '{}'), list: { ours: OURS } }), ['list'])).toBe(false)
})

test.each([
  ['in front', [0, 1, 2, 3]],
  ['between', [1, 0, 2, 3]],
  ['at the end', [1, 2, 3, 0]],
])('an element %s comes and goes without touching the others', (_where, list) => {
  const text = '{\n  "list": [\n    1,  2,\n\n    3\n  ]\n}\n'
  const more = editJson(text, { list })
  expect(JSON.parse(more)).toEqual({ list })
  expect(editJson(more, { list: [1, 2, 3] })).toBe(text)
})

test('members in another order are written afresh', () => {
  expect(editJson('{ "a": 1, "b": 2 }', { b: 2, a: 1 })).toBe('{\n  "b": 2,\n  "a": 1\n}')
  expect(JSON.parse(editJson('{ "a": 1, "b": 2, "a": 3 }', { a: 4, b: 2 }))).toEqual({ a: 4, b: 2 })
})
