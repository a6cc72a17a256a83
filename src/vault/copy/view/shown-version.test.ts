import { beforeAll, expect, test } from 'vitest'
import { ASIDE, clashingCopy } from '../../../../test/support/clashing-copy.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { startVault } from '../../start.ts'
import { swapSuperposition } from '../record/swap.ts'
import { sparseSet } from './sparse-set.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })
beforeAll(() => startVault())

test('edits of a version shown here stand in the way of a wider view until the saved version is shown again', async () => {
  const copy = clashingCopy(ann, 'clash')
  copy.save('more', { 'b.txt': 'b\n' })
  expect(await swapSuperposition(copy.root, 'a.txt')).toEqual({ ok: true, here: ASIDE })
  expect(await sparseSet(copy.root, { mode: 'keep', set: ['b.txt'] })).toMatchObject({ ok: true })
  copy.write({ 'a.txt': 'hers, edited\n' })
  expect(await sparseSet(copy.root, { mode: 'whole' })).toEqual({
    ok: false,
    code: 'in_use',
    error:
      'a.txt shows another version here, with edits that no save has: swap the saved version back (`quarn swap a.txt --to kept`), then ask again; nothing moved',
  })
  expect(copy.text('a.txt')).toBe('hers, edited\n')
  expect(await swapSuperposition(copy.root, 'a.txt', { to: 'kept' })).toMatchObject({ ok: true })
  expect(await sparseSet(copy.root, { mode: 'whole' })).toMatchObject({ ok: true, setAside: { files: [ASIDE] } })
  expect([copy.text('a.txt'), copy.text(ASIDE)]).toEqual(['his\n', 'hers\n'])
})
