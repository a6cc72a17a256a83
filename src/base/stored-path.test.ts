/*
 * Checks which stored paths and names are refused, with the exact reason, and that a path leading
 * out of a project's folder is refused as well. The test for links builds real folders and
 * symbolic links on disk.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { insideCopy, RecordPathError, savedPlace, storedNameProblem, storedPathProblem } from './stored-path.ts'

// The order of the checks decides the reason: `C:x` also holds a colon, but the drive is looked
// for first. 4097 characters is one more than the limit.
test.each([
  ['docs/plan.txt', undefined],
  ['..notes/a.txt', undefined],
  ['com10', undefined],
  ['', 'it is empty'],
  [7, 'it is not a path'],
  ['a//b', 'it holds an empty part (two separators together)'],
  ['a/', 'it holds an empty part (two separators together)'],
  ['a/../../b', 'it holds a ".." part'],
  ['docs/CON.txt', 'it holds a part Windows reserves ("CON.txt")'],
  ['com¹', 'it holds a part Windows reserves ("com¹")'],
  ['notes.', 'it holds a part ending in a dot or a space ("notes.")'],
  ['ab:c', 'it holds a colon ("ab:c")'],
  ['C:x', 'it names a drive'],
  ['/etc', 'it is absolute'],
  ['a\\b', 'it holds a backslash'],
  ['a\u0007b', 'it holds a control character'],
  ['x'.repeat(4097), 'it is too long'],
])('the stored path %j: %s', (path, problem) => {
  expect(storedPathProblem(path)).toBe(problem)
})

// The answer for ".." lacks "it holds", since a name's one part has its problem returned as it is.
test.each([
  ['ann-ab12', undefined],
  ['..', 'a ".." part'],
  ['a/b', 'it holds a separator'],
  ['a\u0007b', 'it holds a control character'],
  ['x'.repeat(256), 'it is too long'],
  ['', 'it is not a name'],
  [7, 'it is not a name'],
])('the stored name %j: %s', (name, problem) => {
  expect(storedNameProblem(name)).toBe(problem)
})

test('a path inside the copy is answered whole, one that leaves it over a link is refused', () => {
  const root = tempFolder()
  // Begins with the whole text of `root`, so comparing the two as plain text would take it for a
  // place inside.
  const outside = `${root}-old`
  for (const folder of [outside, join(root, 'docs')]) mkdirSync(folder)
  symlinkSync(outside, join(root, 'docs', 'away'))
  // Its target is never made: a link to nothing must be refused too, or a write through it would
  // land outside.
  symlinkSync(join(outside, 'not-yet'), join(root, 'dangling'))
  symlinkSync('docs', join(root, 'near'))

  expect(insideCopy(root, '..notes/a.txt')).toBe(join(root, '..notes/a.txt'))
  expect(insideCopy(root, 'near/a.txt')).toBe(join(root, 'near/a.txt'))
  for (const path of ['docs/away/new.txt', 'dangling'])
    expect(() => insideCopy(root, path, 'a version')).toThrow(
      /^a version ".*" is refused: a folder on its way is a link/,
    )
  for (const path of ['../x', 'docs/con.txt']) expect(() => insideCopy(root, path)).toThrow(RecordPathError)
})

// The refused rows include other spellings of `.git`: capitals, a dot at the end, an invisible
// character inside, a Windows short name.
test.each([
  ['.gitignore', true],
  ['site.git/a.txt', true],
  ['.git/config', false],
  ['lib/.GIT', false],
  ['.hg/hgrc', false],
  ['.git./config', false],
  ['.g\u200cit/config', false],
  ['GIT~1/hooks/post-checkout', false],
])('a saved %s may be written: %s', (path, may) => {
  const place = () => savedPlace('/copy', path)
  if (may) expect(place()).toBe(`/copy/${path}`)
  else expect(place).toThrow('version-control')
})
