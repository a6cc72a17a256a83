/*
 * Checks that cleaning up beside a clashing file removes a copy only while it holds the side's own
 * text. Of three copies, one differs before the list is taken, one changes afterwards, and the
 * untouched one goes.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../../test/support/temp-folder.ts'
import { removeSidecars, sidecarsOf } from './sidecars.ts'

test('what the engine laid beside a clashing file goes, but not what a person wrote there', () => {
  const root = tempFolder('copy')
  const [here, other, base] = ['mine', 'theirs', 'base'].map(side => {
    for (const file of [side, `a.txt~${side}`]) writeFileSync(join(root, file), `${side}\n`)
    return join(root, side)
  }) as [string, string, string]
  writeFileSync(join(root, 'a.txt~theirs'), 'written before\n')
  const sidecars = sidecarsOf(root, { path: 'a.txt', here, other, base })
  // Already listed by now, so only a second look at removal spares it.
  writeFileSync(join(root, 'a.txt~mine'), 'written since\n')
  removeSidecars(root, sidecars)
  expect(readdirSync(root).filter(name => name.startsWith('a.txt'))).toEqual(['a.txt~mine', 'a.txt~theirs'])
})
