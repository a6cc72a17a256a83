/*
 * Checks the order of names and the filter on them, with accents, capitals and stray blanks.
 */
import { expect, test } from 'vitest'
import { asCounted, has } from './sort-and-find-names.ts'

test('files are listed as people count', () => {
  expect(asCounted(['Scan 10', 'scan 2', 'Scan 1'], name => name)).toEqual(['Scan 1', 'scan 2', 'Scan 10'])
})

// Marks may be left out when typing, but not added: "resume" finds "résumé", while "ré" does not
// find "resume".
test('a filter finds a name however either writes its letters', () => {
  expect([
    has('Re\u0301sume\u0301.pdf', ' r\u00e9sum'),
    has('R\u00c9SUM\u00c9.pdf', 're\u0301'),
    has('Re\u0301sume\u0301.pdf', 'resume'),
    has('resume.pdf', 'r\u00e9'),
  ]).toEqual([true, true, true, false])
})

test('a filter finds each word by itself', () => {
  const names = ['Grundriss_EG.pdf', 'Grundriss_OG.pdf']
  expect(names.filter(name => has(name, 'eg  grundriss '))).toEqual(['Grundriss_EG.pdf'])
})
