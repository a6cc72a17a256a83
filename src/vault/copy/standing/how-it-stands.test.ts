import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { createBranch } from '../../history/branches.ts'
import { historyPage } from '../../read-verbs.ts'
import { startVault } from '../../start.ts'
import { deleteBranch } from '../moves/branch-delete.ts'
import { switchBranch } from '../moves/branch-switch.ts'
import { obliterateFile } from '../moves/obliterate.ts'
import { syncNow } from '../moves/pull.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { pushNow } from '../transfer/push-now.ts'
import { sparseSet } from '../view/sparse-set.ts'
import { howItStands } from './how-it-stands.ts'

const cloud = await startCloud()
let ann: SharedCopy
let bob: SharedCopy

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_MIN_FREE_BYTES: '0' })
  startVault()
  ;[ann, bob] = await sharedProject(cloud, 'Plans', { a: '1', 'raw/b': '1' }, 'Ann', 'Bob')
})

const all = () => howItStands(ann.root, 'older', 'merge', 'clashes', 'unsent', 'outside', 'cloud')
const SETTLED = { older: null, merge: null, clashes: [], unsent: [], outside: [], cloud: 'write' }

async function saves(copy: SharedCopy, path: string, text: string) {
  copy.write(path, text)
  expect(await copy.does(root => saveNow(root, text))).toMatchObject({ ok: true })
}

const sends = (copy: SharedCopy) => copy.does(root => pushNow(root))

test('each state of a copy is told, and what cannot be undone waits until it is settled', async () => {
  expect(await ann.does(all)).toEqual(SETTLED)
  const erase = () => ann.does(root => obliterateFile(root, ['a']))

  await ann.does(root => createBranch(root, 'side'))
  await ann.does(root => switchBranch(root, 'side'))
  await saves(ann, 's', 'on the side')
  await ann.does(root => switchBranch(root, 'main'))
  expect(await ann.does(all)).toEqual({ ...SETTLED, unsent: [{ name: 'side' }] })
  expect(await sends(ann)).toMatchObject({ ok: true, outcome: 'sent', branches: ['side'] })
  expect(await ann.does(all)).toEqual(SETTLED)

  // Bob has a save there that nobody else has, and the branch goes.
  await bob.does(root => switchBranch(root, 'side'))
  await saves(bob, 's', 'and on')
  await ann.does(root => deleteBranch(root, 'side'))
  await bob.does(root => switchBranch(root, 'main'))
  expect(await sends(bob)).toMatchObject({ ok: true, outcome: 'nothing' })
  expect(await bob.does(root => howItStands(root, 'unsent'))).toEqual({ unsent: [{ name: 'side', deleted: true }] })

  await saves(bob, 'a', 'theirs')
  await sends(bob)
  expect(await erase()).toMatchObject({ ok: false, error: expect.stringContaining('others have sent more') })
  await saves(ann, 'a', 'mine')
  await sends(ann)
  expect(await ann.does(all)).toEqual({ ...SETTLED, clashes: ['a'] })
  expect(await erase()).toMatchObject({ ok: false, error: expect.stringContaining('the two versions of a ') })

  const { rows } = await ann.does(root => historyPage(root, null, 9))
  await ann.does(root => syncNow(root, { revision: rows.at(-1)!.signature }))
  expect(await ann.does(all)).toMatchObject({ older: { on: 1 } })
  expect(await erase()).toMatchObject({ ok: false, error: expect.stringContaining('an older save, #1') })
  await ann.does(root => syncNow(root))

  // Her version of the clash stays to be seen there, and is in a save.
  await ann.does(root => sparseSet(root, { mode: 'exclude', set: ['raw', 'a'] }))
  expect(ann.read('a')).toBe('mine')
  ann.write('raw/new', 'in no save')
  expect(await ann.does(all)).toMatchObject({ outside: ['raw/new'] })
})
