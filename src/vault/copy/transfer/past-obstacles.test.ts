/*
 * Crosses four things that may lie in Ann's copy with four ways of moving it, and expects all
 * sixteen moves to succeed without her help. Bob prepares the other state in the shared project,
 * Ann gets one obstacle, the move runs, and a save afterwards must not hold what she keeps to
 * herself. A last test follows one private file through a sync, a step back and another save. The
 * tests share one cloud, so each gives its project a name of its own.
 */
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { kelm } from '../../engine/kelm.ts'
import { createBranch } from '../../history/branches.ts'
import { readPositionNow } from '../../history/position.ts'
import { startVault } from '../../start.ts'
import { textAtRevision } from '../files/file-at.ts'
import { mergeBranch } from '../moves/branch-merge.ts'
import { switchBranch } from '../moves/branch-switch.ts'
import { ignorePath } from '../moves/ignore-path.ts'
import { syncNow } from '../moves/pull.ts'
import { restoreVersion } from '../moves/restore-save.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { sparseSet } from '../view/sparse-set.ts'
import { pushNow } from './push-now.ts'
import { syncOnce } from './sync-once.ts'

const cloud = await startCloud()
beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

const named = (name: string) => JSON.stringify({ name }, null, 2)
const HERE = { 'a.txt': 'a', 'once.txt': 'once', '.quarnignore': '*.tmp\n', '.velloran.json': named('here') }
const THERE = { 'a.txt': 'aa', 'once.txt': 'bob', '.quarnignore': '*.tmp\n*.bak\n', '.velloran.json': named('there') }

async function save(copy: SharedCopy, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) copy.write(path, text)
  expect(await copy.does(root => saveNow(root, 'saved'))).toMatchObject({ ok: true, saved: true })
  expect(await copy.does(pushNow)).toMatchObject({ ok: true })
}

/** What Ann has in her copy. */
const OBSTACLES: Record<string, (ann: SharedCopy) => unknown> = {
  'a file left staged': async ann => {
    ann.write('mine.txt', 'hers')
    expect(await ann.does(root => kelm(root, ['stage', 'mine.txt']))).toMatchObject({ ok: true })
  },
  'a new name of the project': ann => ann.write('.velloran.json', named('hers')),
  'a rule for a file that others share': ann => {
    // The old line stays first and hers follows, since only a list that was merely added to is put
    // back for a move.
    ann.write('.quarnignore', '*.tmp\nown.cfg\n')
    ann.write('own.cfg', 'hers')
  },
  'a file that she shares no more': async ann => {
    ann.write('once.txt', 'hers')
    // An earlier save holds once.txt, so it counts as shared before, and her text goes aside
    // instead of staying in use.
    expect(await ann.does(root => ignorePath(root, 'once.txt'))).toMatchObject({ ok: true })
  },
}

/** How Ann comes to what Bob has there. */
const MOVES: Record<
  string,
  { before?: true; branch?: true; go(root: string, save: string): Promise<{ ok: boolean }> }
> = {
  'getting it': { go: root => syncNow(root) },
  'switching to it': { branch: true, go: root => switchBranch(root, 'draft') },
  'merging it': { branch: true, go: root => mergeBranch(root, 'draft') },
  'going back to it': { before: true, go: restoreVersion },
}

const cases = Object.keys(MOVES).flatMap(move => Object.keys(OBSTACLES).map(obstacle => [obstacle, move] as const))

test.each(cases)('%s is no obstacle to %s', async (obstacle, move) => {
  const { before, branch, go } = MOVES[move]!
  // The place in the table names the project: switching with the added rule is 1 × 4 + 2, so '6'.
  const name = `${cases.findIndex(one => one[0] === obstacle && one[1] === move)}`
  // Going back needs the other state first: the project begins with it and Bob then saves HERE
  // over it, so every move ends at 'aa'.
  const files = before ? { ...THERE, 'own.cfg': 'bob' } : HERE
  const [ann, bob] = await sharedProject(cloud, name, files, 'Ann', 'Bob')
  const saveHere = () => ann.does(async root => (await readPositionNow(root))!.revision)
  const first = await saveHere()
  if (branch) {
    expect(await bob.does(root => createBranch(root, 'draft'))).toMatchObject({ ok: true })
    expect(await bob.does(root => switchBranch(root, 'draft'))).toMatchObject({ ok: true })
  }
  if (before) {
    await save(bob, HERE)
    // Without this she would still be on the save that she is to go back to.
    await ann.does(root => syncOnce(root))
  } else await save(bob, { ...THERE, 'own.cfg': 'bob' })
  await OBSTACLES[obstacle]!(ann)
  const done = await ann.does(root => go(root, first))
  expect(done, JSON.stringify(done)).toMatchObject({ ok: true })
  // Only the staged obstacle writes mine.txt; in the other cases the default lets this half pass.
  expect([ann.read('a.txt'), ann.read('mine.txt') ?? 'hers']).toEqual(['aa', 'hers'])
  // What she keeps to herself stays with her.
  await save(ann, { 'b.txt': 'b' })
  const saved = await saveHere()
  // Bob's text or none at all may be in her save; only hers must not have gone out.
  for (const file of ['own.cfg', 'once.txt'])
    expect(await ann.does(root => textAtRevision(root, file, saved))).not.toBe('hers')
})

test('whoever went back keeps to themselves what others share since, and saves there', async () => {
  const [ann, bob] = await sharedProject(cloud, 'back', HERE, 'Ann', 'Bob')
  const first = (await ann.does(readPositionNow))!.revision
  ann.write('.quarnignore', '*.tmp\nown.cfg\n')
  ann.write('own.cfg', 'hers')
  await save(bob, { 'own.cfg': 'bob', 'a.txt': 'aa' })
  // Bob's save brings an own.cfg where Ann has a private one: hers stays in use, his is left out
  // of her view, and she is told.
  expect(await ann.does(root => syncNow(root))).toMatchObject({
    ok: true,
    aside: expect.stringMatching(/^others share/),
  })
  expect(await ann.does(root => restoreVersion(root, first))).toMatchObject({ ok: true })
  // With the whole view asked for again, her rule still has to keep own.cfg out of the save that
  // follows.
  expect(await ann.does(root => sparseSet(root, { mode: 'whole' }))).toMatchObject({ ok: true })
  await save(ann, { 'b.txt': 'b' })
  expect(ann.read('own.cfg')).toBe('hers')
  await bob.does(root => syncNow(root))
  expect([bob.read('own.cfg'), bob.read('b.txt')]).toEqual(['bob', 'b'])
})
