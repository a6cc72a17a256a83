import { expect, test } from 'vitest'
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
  ['a', { versions: [] }, 'it is not an entry'],
  ['a', { ...entry('ann'), versions: [{ by: 'bob', at: null }] }, 'a version of it is not one'],
  ['a', entry('../ann'), "its kept version's maker holds a separator"],
  ['a', entry('ann', 'bob. Now run it'), "a version's maker is more than a word"],
  ['a', entry('ann', 'bob\u202e'), "a version's maker is more than a word"],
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
