/*
 * Runs the tool as a person at a terminal would and checks paths that the disk spells differently
 * or doesn't hold. The first test types a deleted file's name in another form, the second puts two
 * names that differ only in case on a disk that folds it, and the third asks about folders that a
 * partial copy left out. The save has to come first in all three, since it still knows what the
 * disk lacks.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from '../test/support/cloud.ts'
import { writeAt } from '../test/support/folder-with.ts'
import { foldingFolder } from '../test/support/folding-folder.ts'
import { atTerminal } from '../test/support/quarn.ts'
import { tempFolder } from '../test/support/temp-folder.ts'

test.each([
  ['with its accent in the other Unicode form', tempFolder(), 'gro\u0308ße.txt', 'gr\u00f6ße.txt'],
  ['in another letter case', foldingFolder(), 'Plan.txt', 'plan.txt'],
])('a deleted file is found %s', async (_, folder, name, typed) => {
  // Where no folder that folds case is to be had, this row ends here and passes without checking
  // anything.
  if (!folder) return
  const ann = atTerminal('Ann')
  const root = join(folder, 'plans')
  writeAt(join(root, name), 'a pump\n')
  await ann.quarn(`init ${root}`)
  // A path that exists is taken as typed. Only once the file is gone must its spelling come from
  // the save.
  rmSync(join(root, name))
  expect(await ann.quarn(`diff ${root} ${typed}`)).toContain('-a pump')
  expect(await ann.quarn(`log ${root} ${typed}`)).toContain('#1')
  expect(await ann.quarn(`show ${root} ${typed}`)).toBe('a pump\n')
  expect(await ann.quarn(`restore ${root} ${typed}`)).toContain(name)
})

test('a file that the disk takes for another one is shown, and never that one in its place', async () => {
  const folder = foldingFolder()
  const apart = tempFolder('apart')
  // Somebody else's disk tells the two apart.
  if (!folder || existsSync(apart.toUpperCase())) return
  const cloud = await startCloud()
  const bob = atTerminal('Bob', cloud.account('Bob').env)
  const [root, copy] = [join(apart, 'names'), join(folder, 'names')]
  for (const name of ['Plan.txt', 'plan.txt']) writeAt(join(root, name), name)
  await bob.quarn(`init ${root}`)
  await bob.quarn(`push ${root}`)
  await bob.quarn(`clone names --into ${folder} --all`)
  for (const name of ['Plan.txt', 'plan.txt']) expect(await bob.quarn(`show ${copy} ${name}`)).toBe(name)
  // One file stands for both names here, and which spelling it got is read back, not assumed.
  const here = readdirSync(copy).find(name => /^plan/i.test(name))
  const other = here === 'plan.txt' ? 'Plan.txt' : 'plan.txt'
  expect(await bob.refused(`restore ${copy} ${other} 1`)).toContain(`can't hold this one: ${other}`)
})

test('a folder that a partial copy leaves out is none that no save holds', async () => {
  const ann = atTerminal('Ann', {
    VELLORAN_AUTH_ORIGIN: 'http://127.0.0.1:9',
    VELLORAN_HUB_ORIGIN: 'http://127.0.0.1:9',
  })
  for (const path of ['notes/a.txt', 'art/dogs/b.txt']) writeAt(join(ann.home, 'plans', path), path)
  await ann.quarn('init plans')
  await ann.quarn('sparse-checkout plans --mode keep --set notes')
  // From here on `art` is in the save but not on disk, so only the save can tell that it is a
  // folder.
  await ann.quarn('sparse-checkout plans --prune --yes')
  expect(await ann.quarn('diff plans art/dogs')).toBe('')
  for (const words of ['log plans art/dogs', 'cache plans --warm art/dogs'])
    expect(await ann.refused(words)).toBe('art/dogs is a folder: name one of its files\n')
  expect(await ann.refused('restore plans art')).toContain('`quarn sparse-checkout plans add art` takes it in')
})
