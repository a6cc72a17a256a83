/*
 * Checks that the count finishes with a costly glob in .quarnignore.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { parentFilesHere } from './mass-delete.ts'

test('counting the files of the last save ends, whatever others wrote into the never-share list', () => {
  const root = tempFolder('counted')
  mkdirSync(join(root, 'out'))
  for (const file of ['a'.repeat(200), 'out/x.txt', 'kept.txt']) writeFileSync(join(root, file), '')
  // The name of 200 a's lacks "zz", so a backtracking matcher would try vast numbers of splits
  // before failing.
  writeFileSync(join(root, '.quarnignore'), `out/\n${'*a'.repeat(12)}zz*\n`)
  expect(parentFilesHere(root, 5, 1)).toBe(3 - 1 + 5)
})
