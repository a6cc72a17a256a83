import { afterEach, beforeEach, expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../test/support/real-copy.ts'
import { resetForTests as forgetMemos } from '../engine/copy-memos.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'
import { branchesOf, createBranch, currentBranchOf } from './branches.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })

let copy: RealCopy
beforeEach(() => {
  forgetMemos()
  copy = realCopy(ann)
})
afterEach(() => {
  process.env.VELLORAN_KELM_DIR = ann.env.VELLORAN_KELM_DIR
})

const recorded = () => projectOf(projectsNow(), copy.root)?.branchList

test('a copy without a save stands on a branch all the same', async () => {
  expect(await currentBranchOf(copy.root)).toEqual({ ok: true, branch: 'main' })
  expect(recorded()).toMatchObject({ names: ['main'], current: 'main' })
  expect(await currentBranchOf('/')).toMatchObject({ ok: false })
})

test('a new branch is listed with the one it began on, and kept in the project record', async () => {
  copy.save('first', { 'a.txt': 'a' })
  expect(await createBranch(copy.root, ' idea ')).toEqual({ ok: true, branch: 'idea' })
  expect(await branchesOf(copy.root)).toEqual({
    ok: true,
    branches: [
      { name: 'main', current: true },
      { name: 'idea', current: false, from: 'main' },
    ],
  })
  expect(recorded()).toMatchObject({ names: ['main', 'idea'], current: 'main' })
})

test('a branch that was not made is not told as made', async () => {
  copy.save('first', { 'a.txt': 'a' })
  expect(await createBranch(copy.root, ' ')).toEqual({ ok: false, error: 'what should the version be called?' })
  expect(await createBranch(copy.root, '--repository=/')).toMatchObject({ ok: false })
  expect(await createBranch(copy.root, 'main')).toMatchObject({ ok: false })
  process.env.VELLORAN_KELM_DIR = '/nowhere'
  expect(await createBranch(copy.root, 'idea')).toEqual({ ok: false, error: 'vault client binary not found' })
  forgetMemos()
  expect(await branchesOf(copy.root)).toEqual({ ok: false, branches: [], error: 'vault client binary not found' })
})
