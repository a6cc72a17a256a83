import { statSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { ASIDE, clashingCopy, RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { startVault } from '../../start.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { outsideTold } from './out-of-view.ts'
import { sparseSet } from './sparse-set.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })
beforeAll(() => startVault())

test('a view that leaves out a clashing file keeps its versions, and edits of the one shown', async () => {
  const copy = clashingCopy(ann, 'clash')
  copy.save('more', { 'b.txt': 'b\n' })
  expect(await swapSuperposition(copy.root, 'a.txt')).toEqual({ ok: true, here: ASIDE })
  expect(await sparseSet(copy.root, { mode: 'keep', set: ['b.txt'] })).toMatchObject({ ok: true })
  expect(copy.text(ASIDE)).toBe('hers\n')
  // Whoever only looks at the copy leaves the version where it is shown: another program may just be reading it.
  const before = statSync(join(copy.root, 'a.txt')).ctimeMs
  expect(await outsideTold(copy.root)).toEqual(['a.txt'])
  expect(statSync(join(copy.root, 'a.txt')).ctimeMs).toBe(before)
  copy.write({ 'a.txt': 'hers, edited\n' })
  expect(await sparseSet(copy.root, { mode: 'whole' })).toMatchObject({ ok: true })
  expect([copy.text('a.txt'), copy.text(ASIDE)]).toEqual(['hers, edited\n', 'hers, edited\n'])
  expect(await swapSuperposition(copy.root, 'a.txt', { to: 'kept' })).toMatchObject({ ok: true })
  expect(copy.text('a.txt')).toBe('his\n')
})
