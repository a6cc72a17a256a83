/*
 * Each test plays one person at a terminal who makes a project, gets it into a state where
 * something could be missed, and reads what the `quarn` command says about it. They share nothing,
 * as each makes its own person. Saves are counted from 1, the one that `init` makes, and that
 * number is what `restore` takes.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal, ended } from '../support/quarn.ts'

test('a new file where a partial copy keeps nothing is named until a save takes it', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'pump\n')
  writeAt(join(ann.home, 'pump', 'drawings', 'a.txt'), 'a\n')
  await ann.quarn('init pump -m first')
  await ann.quarn('sparse-checkout pump --mode exclude --set drawings')
  expect(await ann.quarn('status pump')).not.toContain('in no save')

  writeAt(join(ann.home, 'pump', 'drawings', 'new one.txt'), 'new\n')
  // This file is new in the same folder, but status must not name it: the pattern below allows
  // nothing but the drawing between the colon and the bracket.
  writeAt(join(ann.home, 'pump', 'drawings', '.env'), 'never shared')
  expect(await ann.quarn('status pump')).toMatch(
    /in no save, .*: drawings\/new one\.txt \(`quarn sparse-checkout pump add/,
  )
  // Naming the file is not enough to save it; it first has to be added to what the copy keeps.
  expect(await ann.refused('commit pump "drawings/new one.txt"')).toContain(
    'this copy does not keep drawings/new one.txt',
  )

  await ann.quarn('sparse-checkout pump add "drawings/new one.txt"')
  expect(await ann.quarn('sparse-checkout pump')).toMatch(
    /all but:\n {2}drawings\/\nand of these it does keep:\n {2}drawings\/new one/,
  )
  await ann.quarn('commit pump -m "a drawing"')
  expect(await ann.quarn('show pump "drawings/new one.txt"')).toBe('new\n')
})

test('whoever deleted a folder and saved so is told which save still has it', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'pump', 'drawings', 'a.txt'), 'a\n')
  await ann.quarn('init pump -m first')
  rmSync(join(ann.home, 'pump', 'drawings'), { recursive: true })
  // The first of these saves records the deletion and four more follow, so the folder is last
  // found in save 1, five saves back.
  for (const text of ['one', 'two', 'three', 'four', 'five']) {
    writeAt(join(ann.home, 'pump', 'plan.txt'), text)
    await ann.quarn(`commit pump -m ${text}`)
  }
  expect(await ann.refused('restore pump drawings')).toContain('`quarn restore pump drawings 1` brings it back')
  // No save ever had this path, so there is none to point to.
  expect(await ann.refused('restore pump nowhere')).not.toContain('brings it back')
  await ann.quarn('restore pump drawings 1')
  expect(existsSync(join(ann.home, 'pump', 'drawings', 'a.txt'))).toBe(true)
})

test('whoever brings an earlier never-share list back is told what saves take from then on', async () => {
  const ann = atTerminal('Ann')
  const list = join(ann.home, 'pump', '.quarnignore')
  writeAt(list, '*.tmp\n')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'pump\n')
  await ann.quarn('init pump -m first')
  // Save 2 adds own.cfg to the list. Going back to save 1 leaves only *.tmp, so later saves would
  // take own.cfg.
  writeAt(list, '*.tmp\nown.cfg\n')
  await ann.quarn('commit pump -m mine')
  const restored = await ended(ann.begin('restore pump .quarnignore 1'))
  expect(restored.err).toContain('no longer on the never-share list: own.cfg')
})

test('a file is not told as restored while a folder has its place', async () => {
  const ann = atTerminal('Ann')
  const plan = join(ann.home, 'pump', 'plan.txt')
  writeAt(plan, 'pump\n')
  await ann.quarn('init pump')
  rmSync(plan)
  // Writing below plan.txt makes a folder where the saved file was.
  writeAt(join(plan, 'new.txt'), 'new\n')
  // Restoring the whole project must say so too, not just restoring the file by name.
  for (const path of ['plan.txt', '.'])
    expect(await ann.refused(`restore pump ${path}`)).toContain('plan.txt is a folder now')
})

test('a new project names what its first save leaves out', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'site', 'package.json'), '{}')
  // The test writes no .quarnignore, so the one that the message speaks of comes from `init`.
  writeAt(join(ann.home, 'site', 'parts', 'menu', 'dist', 'menu.js'), 'built, or written by hand')
  const { err } = await ended(ann.begin('init site'))
  expect(err).toContain('left out, as .quarnignore there says: parts/menu/dist')
})
