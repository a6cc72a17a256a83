import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { scriptedKelm } from '../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { remoteBranchGone } from './remote-branch-gone.ts'

test.each([
  ['main', true],
  ['idea', false],
])('that the vault has no branch %s says that the project is gone: %s', async (branch, isGone) => {
  become(newPerson('Ann'))
  const said = `out('On branch ${branch} revision 1'); out('Remote branch does not exist')`
  Object.assign(process.env, { VELLORAN_KELM_DIR: scriptedKelm(said), VELLORAN_KELM_PIPE: '0' })
  expect(await remoteBranchGone(tempFolder('copy'))).toBe(isGone)
})
