/*
 * Turns what is staged into a save, after checks in the same `changeCopy` call: no clash is open,
 * there is something to save, and the branch still ends in the save that the copy stands on.
 */
import { flushed, sql } from '../../store/database.ts'
import { missingFrom } from '../missing-pieces.ts'
import { asFailure, Failure } from '../output/failure.ts'
import { positionOf, waitingMerge } from '../position.ts'
import type { Run } from '../run.ts'
import { saveStaged, tellSave } from '../save-staged.ts'
import { changedLinks } from '../staged.ts'
import { changeCopy } from '../with-copy.ts'

export async function commit(run: Run): Promise<void> {
  await changeCopy(run, copy => {
    const { branch, save: working } = positionOf(copy)
    if (sql(copy.store, 'select 1 from clash').get()) throw new Failure('Commit failed: files are still in conflict')
    const merging = waitingMerge(copy) !== undefined
    const staged = sql(copy.store, 'select 1 from staged limit 1').get() !== undefined
    // A waiting merge or a changed link is enough for a save, even with no file staged.
    if (!staged && !merging && changedLinks(copy).length === 0) throw new Failure('Nothing staged: nothing to commit')
    // Before the first save both sides are undefined, which passes.
    if (branch.latest !== working?.id) throw new Failure('Branch has been advanced by another instance')
    const { words, values, metadata } = run.call
    try {
      const save = flushed(copy.store, () => saveStaged(copy, words[0] ?? '', values.get('--identity'), metadata))
      tellSave(run.out, save)
    } catch (error) {
      // An error about missing pieces goes on unwrapped, so that callers can still recognise it.
      throw missingFrom(error) ? error : new Failure(`Commit failed: ${asFailure(error).message}`)
    }
  })
}
