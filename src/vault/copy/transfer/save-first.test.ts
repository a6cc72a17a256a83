/*
 * Checks which advice a stopped move gives when a symbolic link stands where an incoming file's
 * folder belongs: `docs/more` blocks `docs/more/a.txt`, while `docs/a.txt` beside it gets the
 * ordinary words about saving.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { saveFirstWords } from './save-first.ts'

test('nobody is told to save a link that no save can hold', async () => {
  const root = tempFolder('linked')
  mkdirSync(join(root, 'docs'))
  symlinkSync('elsewhere', join(root, 'docs', 'more'))
  const words = (path: string) => saveFirstWords(root, `File has local changes: ${path} (incoming size 1)\n`)
  expect(await words('docs/more/a.txt')).toMatch(/links out of the way first.* docs\/more$/)
  expect(await words('docs/a.txt')).toMatch(/^save first: /)
})
