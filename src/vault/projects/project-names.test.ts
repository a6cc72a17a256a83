import { expect, test } from 'vitest'
import { givenName, uniqueNameIn } from './project-names.ts'

test('a name that another project has gets a number, and a long one is cut', () => {
  const projects = ['notes', 'notes-2'].map(name => ({ path: `/${name}`, name, addedAt: 1 }))
  expect(uniqueNameIn({ version: 8, projects }, ' Notes ')).toBe('Notes-3')
  expect(givenName(` ${'n'.repeat(59)}😀 and more`)).toBe(`${'n'.repeat(59)}😀`)
})
