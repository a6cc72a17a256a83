/*
 * Feeds made-up engine output to the status parser, directly and through a scripted engine, to pin
 * which words count as a waiting merge, a clashing file or a vanished project.
 */
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { scriptedKelm } from '../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { remoteBranchGone, statusIn } from './copy-status.ts'

test('the status tells the sides of a merge and its clashing files', () => {
  const [here, vault, incoming] = ['a', 'b', 'c'].map(digit => digit.repeat(64))
  // The awkward names test where a name ends: only the last bracketed letter is cut off, so "a
  // (M).txt (D)!" gives "a (M).txt". The "Untracked clashing:" line has no such ending and stops
  // the list, which keeps no.txt out.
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
  // Here a branch and a file bear the engine's own words. Neither stands at the start of a line,
  // so no merge is seen.
  const named = `On branch Pending merge revision 7 -> ${here}\nChanges staged for commit:\nM Changes in conflict.txt`
  expect(statusIn({ ok: true, out: named })).toMatchObject({ mergeWaits: false, clashing: [], here })
})

test.each([
  ['main', true],
  ['idea', false],
])('that the vault has no branch %s says that the project is gone: %s', async (branch, isGone) => {
  become(newPerson('Ann'))
  // Both cases get the same refusal and differ only in the branch: a missing main means a lost
  // project, a missing idea only a branch that was never pushed.
  const said = `out('On branch ${branch} revision 1'); out('Remote branch does not exist')`
  Object.assign(process.env, { VELLORAN_KELM_DIR: scriptedKelm(said), VELLORAN_KELM_PIPE: '0' })
  expect(await remoteBranchGone(tempFolder('copy'))).toBe(isGone)
})
