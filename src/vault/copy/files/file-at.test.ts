import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { scriptedKelm } from '../../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { fileAt } from './file-at.ts'

test.each([
  ['file not found in revision', 'absent'],
  ['file not found in revision: Address not found: 12ab', 'failed'],
  ['its text was erased from the history', 'failed'],
])('of a file with which the engine says "%s", the read is %s', async (said, found) => {
  become(newPerson('Ann'))
  const folder = scriptedKelm(`err('[Error] ${said}'); return 1`)
  Object.assign(process.env, { VELLORAN_KELM_DIR: folder, VELLORAN_KELM_PIPE: '0' })
  const copy = tempFolder('copy')
  expect(await fileAt(copy, 'a.txt', 'a'.repeat(64), join(copy, 'out'), { online: true })).toBe(found)
})
