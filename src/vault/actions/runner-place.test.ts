import { expect, test } from 'vitest'
import { folderWith } from '../../../test/support/folder-with.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { registerProject } from '../folders/add-folder.ts'
import { changeProject } from '../projects/projects-file.ts'
import { actionSecretSet, actionSecrets, NO_SECRET_PLACE } from './action-secrets.ts'
import { runProjectOf } from './runner-place.ts'

test('a project of this machine alone is no place for runs and secrets, though its engine gave it an id', async () => {
  become(newPerson('Ann'))
  const folder = folderWith('plans', { '.quarn/id': 'sixteen bytes ok' })
  registerProject(folder, 'plans')
  expect(runProjectOf(folder)).toBeNull()
  expect(await actionSecrets({ project: folder })).toEqual(NO_SECRET_PLACE)
  // A name that can be none is told first.
  expect(await actionSecretSet({ project: folder }, 'api-token', 'x')).toMatchObject({ code: 'bad_name' })
  changeProject(folder, record => void (record.vaultAt = 1))
  expect(runProjectOf(folder)).toBe(Buffer.from('sixteen bytes ok').toString('hex'))
})
