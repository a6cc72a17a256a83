import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { scriptedKelm } from '../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { obliterateOne } from './obliterate-one.ts'

test('a text counts as erased only when the engine says so', async () => {
  become(newPerson('Ann'))
  const refusal = JSON.stringify({ tagName: 'log', data: { level: 'error', message: 'it is in use' } })
  Object.assign(process.env, { VELLORAN_KELM_DIR: scriptedKelm(`out('${refusal}')`), VELLORAN_KELM_PIPE: '0' })
  expect(await obliterateOne(tempFolder('copy'), '--path', 'a.txt')).toEqual({ done: false, said: 'it is in use' })
})
