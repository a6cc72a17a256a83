/*
 * Checks on a real copy that an intact history keeps a folder from being added again, while a
 * damaged one gives way to a new history.
 */
import { readdirSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { addFolder } from './add-folder.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

test('a folder whose history is damaged begins a new one, and the other stays in reach', async () => {
  const copy = realCopy(ann, 'damaged')
  copy.save('one', { 'a.txt': 'a' })
  expect(await addFolder(copy.root)).toMatchObject({ ok: false, error: 'already a project' })
  truncateSync(join(copy.root, '.quarn/store.db'), 10_000)
  // Waiting for the import lets the next line find `a.txt` in the new history, while the old one
  // is counted in the archive.
  expect(await addFolder(copy.root, { awaitImport: true })).toEqual({ ok: true })
  expect(copy.saved('a.txt')).toBe('a')
  expect(readdirSync(join(ann.userData, 'vault/archive'))).toHaveLength(1)
})
