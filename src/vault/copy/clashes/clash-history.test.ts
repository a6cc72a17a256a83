/*
 * Saves successive versions of the superposition record into a real copy and checks the words that
 * history rows carry for each save. Two paths clash in one save and leave the record in two later
 * ones, so a mark is checked while its clashes are partly and then wholly settled.
 */
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { forgetHistory } from '../../engine/copy-memos.ts'
import { historyPageQuiet } from '../../history/history.ts'
import { addRowLayer } from '../../history/row-layers.ts'
import { SUPERPOSED_FILE } from '../../rules/own-folders.ts'
import { withClashMarks } from './clash-marks.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })
addRowLayer('clashes', withClashMarks)

test('saves that opened or settled a clash say so in every history', async () => {
  const copy = realCopy(ann)
  const marks = async () => {
    // Each call follows a new save or a rewritten record, so what is remembered of the history is
    // dropped before the page is read.
    forgetHistory(copy.root)
    const { rows } = await historyPageQuiet(copy.root, null, 10)
    return rows.map(({ message, clash, clashOpen }) => [message, clash, clashOpen && 'open'].filter(Boolean).join(' '))
  }
  const first = copy.save('first', { 'a.txt': 'a', 'b.txt': 'b' })
  expect(await marks()).toEqual(['first'])
  const side = (by: string) => ({ save: first, by, file: `${by}.txt` })
  const clash = { kept: side('ann'), versions: [side('bob')] }
  const record = (paths: object, settled: string[] = []) => JSON.stringify({ v: 1, paths, settled })
  copy.save('both', { [SUPERPOSED_FILE]: record({ 'a.txt': clash, 'b.txt': clash }) })
  // Only a.txt leaves the paths here. As b.txt stays, "both" must still read as open.
  copy.save('one left', { [SUPERPOSED_FILE]: record({ 'b.txt': clash }, [`${first}|bob`]) })
  expect(await marks()).toEqual(['one left settled', 'both opened open', 'first'])
  // The settled list equals the one before, so b.txt leaving the paths is the only change that can
  // mark this save.
  copy.save('none left', { [SUPERPOSED_FILE]: record({}, [`${first}|bob`]) })
  expect(await marks()).toEqual(['none left settled', 'one left settled', 'both opened', 'first'])
})
