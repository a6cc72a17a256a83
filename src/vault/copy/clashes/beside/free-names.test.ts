/*
 * Checks how free names are chosen for copies of other versions, using real files in a temporary
 * folder together with a set of names already given out.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../../test/support/temp-folder.ts'
import { besideNameFor, besidePath, numberedSibling, versionPath } from './free-names.ts'

test('copies take the first free name, also where only the letter case differs', () => {
  const root = tempFolder('names')
  mkdirSync(join(root, '.velloran/versions/src'), { recursive: true })
  writeFileSync(join(root, '.velloran/versions/src/a~bob.txt'), '')
  // Entries are lower-cased because candidates are lower-cased before the lookup. That is why
  // `src/A~bob.txt` counts as taken although no such file is on disk.
  const taken = new Set(['.velloran/versions/.env~bob-2', 'src/a~bob.txt'])
  // None of these calls adds to `taken`, so the first and fourth can give the same name. The dot
  // in `v1.2` belongs to the folder, so `Makefile` has no extension and the mark goes at its end.
  expect([
    versionPath(root, 'src/a.txt', 'bob', taken),
    versionPath(root, '.env', 'bob', taken),
    versionPath(root, 'v1.2/Makefile', 'bob', taken),
    numberedSibling(root, '.velloran/versions/src/a~bob.txt', taken),
    besidePath(root, 'src/A.txt', 'bob', {}, taken),
  ]).toEqual([
    '.velloran/versions/src/a~bob-2.txt',
    '.velloran/versions/.env~bob',
    '.velloran/versions/v1.2/Makefile~bob',
    '.velloran/versions/src/a~bob-2.txt',
    'src/A~bob-2.txt',
  ])
})

test("a copy laid beside a file keeps out of the person's files, and may take the place of an earlier one", () => {
  const root = tempFolder('names')
  mkdirSync(join(root, 'docs'))
  writeFileSync(join(root, 'docs/plan~ana.txt'), '')
  expect(besideNameFor(root, 'docs/plan.txt', 'ana')).toBe('docs/plan~ana-2.txt')
  // Listing the existing copy as one that may be overwritten frees its name, so no number is
  // added.
  expect(besideNameFor(root, 'docs/plan.txt', 'ana', ['docs/plan~ana.txt'])).toBe('docs/plan~ana.txt')
})
