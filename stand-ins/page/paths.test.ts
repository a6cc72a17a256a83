import { expect, test } from 'vitest'
import { formerly, nameOf } from './paths.ts'
import { asCounted } from './sort-and-find-names.ts'

test.each([
  ['docs/plan.txt', 'plan.txt'],
  ['C:\\docs\\', 'docs'],
  ['a\nb/plan.txt', 'plan.txt'],
  ['docs/invoice\u202efdp.exe', 'invoicefdp.exe'],
])('%j is shown as %s', (path, name) => expect(nameOf(path)).toBe(name))

test('files are listed as people count', () => {
  expect(asCounted(['Scan 10', 'scan 2', 'Scan 1'], name => name)).toEqual(['Scan 1', 'scan 2', 'Scan 10'])
})

test.each([
  ['a/Dawn.jpg', 'a/x.jpg', 'was x.jpg'],
  ['b/x.jpg', 'a/x.jpg', 'was in a'],
  ['b/x.jpg', 'x.jpg', 'was in the project’s own folder'],
  ['x.jpg', 'x.jpg', undefined],
])('%s, once %s: %s', (path, from, told) => {
  expect(formerly(path, from)).toBe(told)
})
