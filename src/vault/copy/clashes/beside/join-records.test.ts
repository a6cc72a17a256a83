import { expect, test } from 'vitest'
import { mergeRecords, settledSides } from './join-records.ts'
import { type ClashEntry, parseRecord, type SuperpositionRecord } from './superposition-record.ts'

const [ONE, TWO, THREE, FOUR] = ['1', '2', '3', '4'].map(digit => digit.repeat(64)) as [string, string, string, string]

/** Carol's version of a file clashes with what Ann had saved there. */
const CLASH = clashOf(ONE, { by: 'carol', save: TWO, at: null, against: ONE })
const OF_ANOTHER_MERGE = clashOf(THREE, { by: 'carol', save: TWO, at: null, against: THREE })
const CLASHED_AGAIN = clashOf(THREE, ...CLASH.versions, { by: 'bob', save: FOUR, at: null, against: THREE })

function record(paths: Record<string, ClashEntry>, settled?: string[]): SuperpositionRecord {
  return parseRecord(JSON.stringify({ v: 1, paths, settled }))
}

function clashOf(save: string, ...versions: ClashEntry['versions']): ClashEntry {
  return { kept: { by: 'ann', save }, versions }
}

test('two records join with every version once, and what a newer version wrote in either', () => {
  const [bob, carol] = ['bob', 'carol'].map(by => ({ by, save: TWO, at: `.velloran/versions/a~${by}` }))
  const a = { ...record({ a: clashOf(ONE, bob!), b: clashOf(ONE, bob!) }), later: 1 }
  const b = record({ a: clashOf(ONE, bob!, carol!) }, ['x|y'])
  const moves = new Map([[carol!.at, '.velloran/versions/a~carol-2']])
  expect(mergeRecords(a, b, { moves })).toEqual({
    v: 1,
    paths: { a: clashOf(ONE, bob!, { ...carol!, at: '.velloran/versions/a~carol-2' }), b: a.paths.b },
    settled: ['x|y'],
    later: 1,
  })
})

test.each([
  ['goes when it was settled there', {}, CLASH, []],
  ['goes when it was settled there after one more in its file', {}, CLASHED_AGAIN, []],
  ['stays when another file of its merge was settled there', { a: CLASH }, CLASH, ['a']],
  ['stays when its save was settled there for another merge', {}, OF_ANOTHER_MERGE, ['a']],
])('a clash that is open in one of two records %s', (_, there, settled, left) => {
  const [here, other] = [record({ a: CLASH }), record(there, settledSides(settled))]
  const merged = [mergeRecords(here, other), mergeRecords(other, here)]
  expect(merged.map(({ paths }) => Object.keys(paths))).toEqual([left, left])
})

test('a clash that both records come from goes also when an older version settled it, which noted fewer sides', () => {
  const base = record({ a: CLASH })
  const other = record({}, [`${THREE}|ann`, `${TWO}|carol`, `${FOUR}|bob`])
  expect(mergeRecords(base, other, { base }).paths).toEqual({})
})
