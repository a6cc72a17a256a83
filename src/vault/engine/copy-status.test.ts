import { expect, test } from 'vitest'
import { statusIn } from './copy-status.ts'

test('the status tells the sides of a merge and its clashing files', () => {
  const [here, vault, incoming] = ['a', 'b', 'c'].map(digit => digit.repeat(64))
  const out = `On branch my revision 2 revision 7 -> ${here}
Remote revision 8 -> ${vault}
Pending merge, incoming revision ${incoming}
Changes staged for commit:
A b.txt
Changes in conflict:
M a (M).txt (D)!
D with space.txt (M)
Untracked clashing:
M no.txt (M)`
  expect(statusIn({ ok: true, out })).toMatchObject({
    mergeWaits: true,
    clashing: ['a (M).txt', 'with space.txt'],
    here,
    vault,
    incoming,
  })
  const named = `On branch Pending merge revision 7 -> ${here}\nChanges staged for commit:\nM Changes in conflict.txt`
  expect(statusIn({ ok: true, out: named })).toMatchObject({ mergeWaits: false, clashing: [], here })
})
