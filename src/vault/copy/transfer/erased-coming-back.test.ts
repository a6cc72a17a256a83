/*
 * Plays one story three times between two copies of a project: Bob's save brings back a text that
 * Ann then erases from history, and his pushes are refused until he takes one of three ways out.
 * The words of each refusal must fit the state he is in, so every step builds on the one before.
 * In the end his push goes through, and Ann's copy must show the expected text together with his
 * other change.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { createBranch } from '../../history/branches.ts'
import { readPositionNow } from '../../history/position.ts'
import { startVault } from '../../start.ts'
import { settleSuperposition } from '../clashes/settle.ts'
import { switchBranch } from '../moves/branch-switch.ts'
import { obliterateFile } from '../moves/obliterate.ts'
import { syncNow } from '../moves/pull.ts'
import { restoreVersion } from '../moves/restore-save.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { bringBackNow, pushNow } from './push-now.ts'

const cloud = await startCloud()
beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

const done = { ok: true }
/**
 * The paths name a.txt even where the text that stops the push lies in the version waiting beside
 * it.
 */
const refused = (error: string) => ({ ok: false, code: 'obliterated', paths: ['a.txt'], error })
const HOLDS = 'a.txt holds text that was erased from history'

test.each<[string, (root: string) => unknown, string]>([
  ['goes on without it', root => settleSuperposition(root, ['a.txt'], 'kept'), 'new'],
  ['keeps it and is led to another text', changed, 'another'],
  ['brings it back for everybody', root => bringBackNow(root, ['a.txt']), 'new'],
])('whose save brings erased text back is led on, and %s', async (how, lead, theirs) => {
  const copies = await sharedProject(cloud, how, { 'a.txt': `first ${how}`, 'b.txt': 'b' }, 'Ann', 'Bob')
  const [ann, bob] = copies
  // Read before Ann sends 'second', so restoring it later gives Bob the first text of a.txt back.
  const first = (await bob.does(readPositionNow))!.revision
  const send = async (copy: SharedCopy, text: string) => {
    copy.write('a.txt', text)
    expect(await copy.does(root => saveNow(root))).toMatchObject({ saved: true })
    expect(await copy.does(pushNow)).toMatchObject(done)
  }
  await send(ann, 'second')
  expect(await bob.does(root => syncNow(root))).toMatchObject(done)
  expect(await bob.does(root => restoreVersion(root, first))).toEqual(done)
  // An unrelated change in the same save as the erased text: the last check sees it reach Ann.
  bob.write('b.txt', 'bob')
  expect(await bob.does(root => saveNow(root, 'as it was', { takesBack: true, yes: true }))).toMatchObject({
    saved: true,
  })
  expect(await ann.does(root => obliterateFile(root, ['a.txt']))).toMatchObject(done)
  await send(ann, 'new')

  // Ann's 'new' has not been fetched yet, and that is looked at before any clash, so Bob is told
  // to pull first.
  expect(await bob.does(pushNow)).toMatchObject(refused(`${HOLDS}: get what others sent first (\`quarn pull\`)`))
  expect(await bob.does(root => syncNow(root))).toMatchObject(done)
  const ofClash = `a version of ${HOLDS}: \`quarn resolve kept a.txt\` goes on without it`
  expect(await bob.does(pushNow)).toMatchObject(refused(ofClash))

  // A branch that began there waits for it, also with the clash settled.
  expect(await bob.does(root => createBranch(root, 'side'))).toMatchObject(done)
  expect(await bob.does(root => switchBranch(root, 'side'))).toMatchObject(done)
  expect(await bob.does(root => settleSuperposition(root, ['a.txt'], 'kept'))).toMatchObject({ pushed: false })
  const there = /^a version of a file on the branch that this one began on holds .*: settle it there$/
  expect(await bob.does(pushNow)).toMatchObject({ code: 'obliterated', error: expect.stringMatching(there) })
  // The clash is to be settled on main, where it arose, so each of the three ways starts from
  // there.
  expect(await bob.does(root => switchBranch(root, 'main'))).toMatchObject(done)

  expect(await bob.does(lead)).toMatchObject(done)
  expect(await bob.does(pushNow)).toMatchObject(done)
  expect(await ann.does(root => syncNow(root))).toMatchObject(done)
  expect([ann.read('a.txt'), ann.read('b.txt')]).toEqual([theirs, 'bob'])
})

async function changed(root: string): Promise<unknown> {
  // Choosing his own version puts the erased text into a.txt itself, with none waiting beside it,
  // so the advice changes from resolving to deleting.
  expect(await settleSuperposition(root, ['a.txt'], 'mine', { confirm: true })).toMatchObject({ pushed: false })
  expect(await pushNow(root)).toMatchObject(refused(`${HOLDS}: delete it and save, and the rest is sent`))
  // Overwriting serves as well as the deleting that the message names: the next push goes through.
  writeFileSync(join(root, 'a.txt'), 'another')
  return saveNow(root)
}
