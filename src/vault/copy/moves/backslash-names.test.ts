import { sep } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { commitPaths } from '../saves/commit-paths.ts'
import { obliterateFile } from './obliterate.ts'
import { restoreAsSave } from './restore-as-save.ts'
import { restoreFile } from './restore-file.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

// As an archive from Windows leaves them on other systems.
const ODD = 'a\\b.txt'
const PLAIN = 'a/b.txt'

test.skipIf(sep === '\\')('a backslash in a name never stands for another file', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { [PLAIN]: 'plain', 'c.txt': 'c' })
  copy.write({ [ODD]: 'odd', 'c.txt': 'c2' })
  const status = await projectStatusQuiet(copy.root)
  expect(status.ok && status.files.map(file => file.rel).toSorted()).toEqual([ODD, 'c.txt'].toSorted())
  expect(await commitPaths(copy.root, [ODD], 'odd')).toMatchObject({ ok: true, saved: true })
  expect([copy.saved(ODD), copy.saved('c.txt')]).toEqual(['odd', 'c'])

  copy.write({ [ODD]: 'odd too', 'c.txt': 'c' })
  const second = copy.save('second')
  expect(await restoreAsSave(copy.root, first)).toMatchObject({ ok: true, files: [ODD] })
  expect([ODD, PLAIN].map(copy.text)).toEqual([null, 'plain'])
  expect(await restoreAsSave(copy.root, second)).toMatchObject({ ok: true, files: [ODD] })
  copy.save('third', { [ODD]: 'odder' })
  expect(await restoreFile(copy.root, ODD, second)).toEqual({ ok: true })
  expect([ODD, PLAIN].map(copy.text)).toEqual(['odd too', 'plain'])
  expect(await obliterateFile(copy.root, [ODD])).toMatchObject({ ok: true })
  expect([ODD, PLAIN].map(copy.text)).toEqual([null, 'plain'])
})
