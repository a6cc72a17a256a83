import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeAt } from '../../test/support/folder-with.ts'
import { foldingFolder } from '../../test/support/folding-folder.ts'
import { atTerminal } from '../../test/support/quarn.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'

test.each([
  ['with its accent in the other Unicode form', tempFolder(), 'gro\u0308ße.txt', 'gr\u00f6ße.txt'],
  ['in another letter case', foldingFolder(), 'Plan.txt', 'plan.txt'],
])('a deleted file is found %s', async (_, folder, name, typed) => {
  if (!folder) return
  const ann = atTerminal('Ann')
  const root = join(folder, 'plans')
  writeAt(join(root, name), 'a pump\n')
  await ann.quarn(`init ${root}`)
  rmSync(join(root, name))
  expect(await ann.quarn(`diff ${root} ${typed}`)).toContain('-a pump')
  expect(await ann.quarn(`log ${root} ${typed}`)).toContain('#1')
  expect(await ann.quarn(`show ${root} ${typed}`)).toBe('a pump\n')
  expect(await ann.quarn(`restore ${root} ${typed}`)).toContain(name)
})
