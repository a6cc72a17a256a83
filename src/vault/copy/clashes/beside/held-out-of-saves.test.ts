/*
 * Checks the reason and the advice given for paths held out of saves, by writing the swaps record
 * by hand and asking about one path.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../../test/support/temp-folder.ts'
import { heldOutWhy } from './held-out-of-saves.ts'

test('a file that others named gives a person no command of theirs to copy', async () => {
  const root = tempFolder('copy')
  const path = 'a.txt; $(reboot)'
  mkdirSync(join(root, '.quarn'))
  // A set `at` alone selects the swapped-in answer, so the file itself need not exist.
  writeFileSync(join(root, '.quarn/velloran-swaps'), JSON.stringify({ v: 1, paths: { [path]: { at: 'x' } } }))
  // The dollar sign must come out escaped inside the quotes, or a shell would run `reboot` when
  // the advice is pasted.
  expect((await heldOutWhy(root, [path]))[0]?.how).toContain('--project-relative "a.txt; \\$(reboot)"')
})

test('a file that a three-way view laid beside a clash is named as such', async () => {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  // Without `at`, the path is matched through the names under `viewed`, which leads back to the
  // clash `a.txt`.
  const paths = { 'a.txt': { viewed: { 'a.txt~base': null } } }
  writeFileSync(join(root, '.quarn/velloran-swaps'), JSON.stringify({ v: 1, paths }))
  expect((await heldOutWhy(root, ['a.txt~base']))[0]?.why).toBe('a copy beside a.txt, not saved')
})
