import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { SUPERPOSED_FILE } from '../rules/clash-files.ts'
import { type SinceReader, sinceOf } from './since-answer.ts'
import { decodeCursor, encodeCursor, type SinceCursor } from './since-cursor.ts'
import { readSinceSidecar, recordSinceAnchor } from './since-record.ts'
import type { KnownTags, TagsSince } from './since-tags.ts'

const save = (number: number) => String(number).padStart(64, '0')
const CURSOR: SinceCursor = { branch: 'b'.repeat(32), revision: save(5), number: 5, tags: 3, threads: 2 }

function reader(changes: Partial<SinceReader> = {}): SinceReader {
  const row = (number: number) => ({
    signature: save(number),
    number,
    commit_message: `save ${number}`,
    created_by: 'Ann',
    timestamp: 1,
  })
  return {
    head: async () => ({ revision: save(7), number: 7 }),
    // One more landed since the head was read.
    history: async () => [8, 7, 6, 5, 4].map(row),
    diff: async (_, to) =>
      to === save(6) ? [{ path: 'a.txt', action: 'modify' }] : [{ path: 'b.txt', action: 'add' }],
    tagsSince: async () => ({ version: 4, changes: [] }),
    threadsSince: async () => ({ version: 6, entries: [], clocks: [] }),
    superposedAt: async () => '',
    knownTags: () => null,
    unsaved: async () => [],
    ...changes,
  }
}

test('a save that lands while the news are read is told by the next answer', async () => {
  const { saves, now, cursor } = await sinceOf(reader(), CURSOR)
  expect(saves.map(({ number }) => number)).toEqual([7, 6])
  expect(now).toMatchObject({ revision: save(7), number: 7 })
  expect(decodeCursor(` ${cursor}\n`)).toEqual({ ...CURSOR, revision: save(7), number: 7, tags: 4, threads: 6 })
})

test('the news can be narrowed to unsaved files', async () => {
  const { saves, files, mine } = await sinceOf(reader({ unsaved: async () => ['A.txt'] }), CURSOR, { mine: true })
  expect([saves.map(({ number }) => number), files, mine]).toEqual([[6], [], ['A.txt']])
})

test('clashes are told by what their record holds at both ends, and a record that cannot be read is no settled clash', async () => {
  const record = (...paths: string[]) =>
    JSON.stringify({ v: 1, paths: Object.fromEntries(paths.map(path => [path, {}])) })
  const diff = async () => [{ path: SUPERPOSED_FILE, action: 'modify' }]
  const superposedAt = async (number: number) => (number === 5 ? record('old', 'both') : record('both', 'new'))
  const { superpositions } = await sinceOf(reader({ diff, superposedAt }), CURSOR)
  expect(superpositions).toEqual({ opened: ['new'], settled: ['old'] })
  const unread = reader({ diff, superposedAt: () => Promise.reject(new Error('no answer')) })
  await expect(sinceOf(unread, CURSOR)).rejects.toThrow('no answer')
})

test('while the board cannot be read, its news begin where they did', async () => {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  for (const batch of [7, 0]) await recordSinceAnchor(root, 'a'.repeat(32), Promise.resolve(batch))
  expect(readSinceSidecar(root)).toEqual({ tags: 0, threads: 7 })
})

const KNOWN: KnownTags = {
  version: 3,
  files: [
    { id: 'a', path: 'a.txt', tags: ['x'] },
    { id: 'b', path: 'b.txt', tags: ['x'] },
  ],
  folders: [{ path: 'Docs', tags: ['y'] }],
  here: { local: { c: 'c.txt' } },
}
const past = { parents: [], tags: ['z'], expires: 1 }

test.each<[string, TagsSince, KnownTags | null, unknown[]]>([
  [
    'the last of several changes',
    {
      version: 5,
      changes: [
        ['file/a', { path: 'a.txt', tags: ['1'] }],
        ['save/s', { tags: ['1'] }],
        ['folder/docs', null],
        ['file/a', null],
        ['file/c', null],
      ],
    },
    KNOWN,
    [
      { kind: 'folder', path: 'docs', tags: [], removed: true },
      { kind: 'file', path: 'a.txt', id: 'a', tags: [], removed: true },
      { kind: 'file', path: 'c.txt', id: 'c', tags: [], removed: true },
    ],
  ],
  [
    'the differences of whole tags',
    {
      version: 5,
      files: [{ id: 'a', path: 'a.txt', tags: ['x'], parented: [past] }],
      folders: [{ path: 'docs', tags: [] }],
    },
    KNOWN,
    [
      { kind: 'folder', path: 'docs', tags: [], removed: true },
      { kind: 'file', path: 'b.txt', id: 'b', tags: [], removed: true },
    ],
  ],
  [
    'all whole tags when the copy knows newer ones than were asked about',
    { version: 5, files: [{ id: 'a', path: 'a.txt', tags: ['x'] }], folders: [] },
    { ...KNOWN, version: 4 },
    [{ kind: 'file', path: 'a.txt', id: 'a', tags: ['x'] }],
  ],
])('of tags it tells %s', async (_, since, known, expected) => {
  const { tags } = await sinceOf(reader({ tagsSince: async () => since, knownTags: () => known }), CURSOR)
  expect(tags).toEqual(expected)
})

test.each([
  ['upper case', { branch: 'B'.repeat(32) }],
  ['a negative number', { number: -1 }],
  ['half a version', { tags: 1.5 }],
])('a cursor with %s is none', (_, wrong) => expect(decodeCursor(encodeCursor({ ...CURSOR, ...wrong }))).toBeNull())
