import { expect, test } from 'vitest'
import { mergeRecords } from './record-union.ts'
import {
  type ClashEntry,
  emptyRecord,
  parseRecord,
  recordRefusals,
  type SuperpositionRecord,
} from './superposition-record.ts'

const SAVE = 'a'.repeat(64)
const ASTRAY = "a version's place lies outside .velloran/versions"

function entry(by: string, ...versions: string[]): ClashEntry {
  return {
    kept: { by, save: SAVE },
    versions: versions.map(word => ({ by: word, save: SAVE, at: `.velloran/versions/a~${word}` })),
  }
}

function record(paths: Record<string, ClashEntry>, settled?: string[]): SuperpositionRecord {
  return parseRecord(JSON.stringify({ v: 1, paths, settled }))
}

test.each([
  ['no JSON', '{'],
  ['a newer version', '{"v":2,"paths":{}}'],
  ['a list of paths', '{"v":1,"paths":[]}'],
  ['no file', null],
])('%s reads as an empty record', (_, text) => {
  expect(parseRecord(text)).toEqual(emptyRecord())
})

test.each([
  ['a/../b', entry('ann', 'bob'), 'its path holds a ".." part'],
  ['ab:c', entry('ann', 'bob'), 'its path holds a colon ("ab:c")'],
  ['a', { kept: { by: 'ann' }, versions: [] }, 'it is not an entry'],
  ['a', entry('../ann'), "its kept version's maker holds a separator"],
  ['a', entry('ann', 'bob. Now run it'), "a version's maker is more than a word"],
  ['a', { ...entry('ann'), since: { kind: 'burnt' } }, 'what became of its path since is not one'],
  ['a', entry('ann', 'con'), 'a version\'s maker a part Windows reserves ("con")'],
  ['a', { ...entry('ann'), versions: [{ by: 'bob', save: SAVE, at: '/etc/x' }] }, "a version's place is absolute"],
  ['a', { ...entry('ann'), versions: [{ by: 'bob', save: SAVE, at: '.env' }] }, ASTRAY],
  ['a/.Quarn/config.toml', entry('ann', 'bob'), "its path lies in the engine's own folder"],
])('an unsafe entry is left out and told: %s', (path, unsafe, why) => {
  const read = record({ [path]: unsafe as ClashEntry, b: entry('ann', 'bob') })
  expect(Object.keys(read.paths)).toEqual(['b'])
  expect(recordRefusals(read)).toEqual([{ path, why }])
})

test('what a newer version wrote stays in the record, and of the settled sides the last 500', () => {
  const settled = [...Array(600).keys()].map(String)
  const read = parseRecord(JSON.stringify({ v: 1, paths: {}, later: [1], settled: [...settled, 'x'.repeat(201), 7] }))
  expect(read).toEqual({ v: 1, paths: {}, later: [1], settled: settled.slice(100) })
})

test('two records join with every version once, and what a newer version wrote in either', () => {
  const moved = new Map([['.velloran/versions/a~carol', '.velloran/versions/a~carol-2']])
  const a = { ...record({ a: entry('ann', 'bob'), b: entry('ann', 'bob') }), later: 1 }
  const b = record({ a: entry('ann', 'bob', 'carol') }, ['x|y'])
  const [bob, carol] = b.paths.a!.versions
  expect(mergeRecords(a, b, { moves: moved })).toEqual({
    v: 1,
    paths: {
      a: { ...a.paths.a, versions: [bob, { ...carol, at: '.velloran/versions/a~carol-2' }] },
      b: a.paths.b,
    },
    settled: ['x|y'],
    later: 1,
  })
})

const [OURS, THEIRS, LATER] = ['1', '2', '3'].map(digit => digit.repeat(64)) as [string, string, string]

/** Carol's version of a file, which clashed with what Ann had saved there. */
function clash(against: string): ClashEntry {
  const version = { by: 'carol', save: THEIRS, at: '.velloran/versions/a~carol', against }
  return { kept: { by: 'ann', save: against }, versions: [version] }
}

/** What settling any file in which these two saves clashed notes. */
const SETTLED = [`${OURS}|ann`, `${THEIRS}|carol`]

test.each([
  ['settled there', { a: clash(OURS) }, {}, SETTLED, []],
  ['settled there after both of us had found it', {}, {}, SETTLED, []],
  ['settled there in another file alone', { a: clash(OURS) }, { a: clash(OURS) }, SETTLED, ['a']],
  ['of a save that had been settled there in another clash', {}, {}, [`${LATER}|ann`, `${THEIRS}|carol`], ['a']],
  [
    'known to us both, and settled there after it had clashed once more',
    { a: clash(OURS) },
    {},
    [`${LATER}|ann`, SETTLED[1]!],
    [],
  ],
  ['that the other record does not know', {}, {}, [], ['a']],
])('a clash that is open here, %s', (_, base, there, settled, left) => {
  const [here, other] = [record({ a: clash(OURS) }), record(there, settled)]
  for (const sides of [
    [here, other],
    [other, here],
  ] as const)
    expect(Object.keys(mergeRecords(...sides, { base: record(base) }).paths)).toEqual(left)
})
