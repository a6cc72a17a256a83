import { expect, test } from 'vitest'
import { freeNameIn, givenName, uniqueNameIn } from './project-names.ts'

test('a name that another project has gets a number, and a long one is cut', () => {
  const projects = ['notes', 'notes-2'].map(name => ({ path: `/${name}`, name, addedAt: 1 }))
  expect(uniqueNameIn({ version: 8, projects }, ' Notes ')).toBe('Notes-3')
  expect(givenName(` ${'n'.repeat(59)}😀 and more`)).toBe(`${'n'.repeat(59)}😀`)
})

test.each([
  ['/work/plans', 'plans'],
  ['/work/notes', 'notes (work)'],
  [undefined, 'notes-2'],
])('of two projects called notes, the one in %s is called %s', (folder, name) => {
  const projects = [{ path: '/notes', name: 'notes', addedAt: 1 }]
  expect(freeNameIn({ version: 8, projects }, 'notes', folder)).toBe(name)
})
