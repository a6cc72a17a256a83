import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { changeProject } from '../projects/projects-file.ts'
import { olderHistoryWords } from './older-history.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

test.each([
  ['are there, though a process died before it could note that they were sent', -60_000, undefined],
  ['are gone with the history that had them', 60_000, expect.stringContaining('an older history lies in this folder')],
])('saves that wait to be sent %s', async (_, later, words) => {
  const copy = realCopy(ann, `copy${later}`)
  copy.save('one', { 'a.txt': 'a' })
  changeProject(copy.root, record => Object.assign(record, { vaultAt: 1, unpushedAt: Date.now() + later }))
  expect(await olderHistoryWords(copy.root)).toEqual(words)
})
