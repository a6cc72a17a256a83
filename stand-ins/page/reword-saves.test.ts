/*
 * Checks the titles that a list shows for saves: a person's message is cut to its first line, and
 * messages in one of the known forms are said in other words, with paths shortened to names.
 */
import { expect, test } from 'vitest'
import { titleOf } from './reword-saves.ts'

// The first form that fits wins, so narrow ones stand before wide ones: `kept mine` becomes `one
// version chosen`, while `kept both as two files` falls through to the form that repeats the
// words.
test.each([
  ['Glacier in colour\nand more', 'Glacier in colour'],
  ['saved by you', ''],
  ['restored #4', 'Back to save 4'],
  ['restored #4e0980d0', 'Back to an earlier save'],
  ['restored 2027/Iceland/Dawn.jpg', 'Dawn.jpg came back'],
  ['Dawn.jpg before an earlier version came back', 'Dawn.jpg before that'],
  ["superposition: a/Dawn.jpg kept in two versions (Ben's beside it)", 'Dawn.jpg in two versions'],
  ["superposition: 3 files kept in two versions (Ben's beside them)", '3 files in two versions'],
  ['settled a/Dawn.jpg: kept both as two files', 'Dawn.jpg: kept both as two files'],
  ['settled a/Dawn.jpg: kept the other version', 'Dawn.jpg: one version chosen'],
  ['settled a/Dawn.jpg: kept mine', 'Dawn.jpg: one version chosen'],
  ['settled a/tides.md: kept the file as it is', 'tides.md: both changes in one'],
  ['a/tides.md before it was settled', 'tides.md as it was typed'],
  ["resolved: took the other side's changes", 'One version chosen'],
  ['auto: wind', 'Wind'],
  ['checkpoint: a.txt, b.txt', 'Saved by itself'],
  ['Merge Night map into main', 'Night map came into the main line'],
  ['merge', "Together with others' saves"],
  ['superposition: both lists of clashes joined', "Together with others' saves"],
])('a save with the message "%s" is called "%s"', (message, title) => {
  expect(titleOf({ message, version: 2 })).toBe(title)
})
