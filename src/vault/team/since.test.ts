/*
 * Checks what is told of a branch since a cursor, mostly through sinceOf with a reader made of
 * plain functions, so that heads, saves, tags and clashes can be set by hand. The cursor points at
 * save 5, tags 3 and board batch 2, and the reader answers with later ones. Other tests write the
 * sidecar in a temporary folder or feed cursors through encodeCursor and decodeCursor. The last
 * one runs whole commands against a test cloud whose answers hold odd entries.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { SUPERPOSED_FILE } from '../rules/own-folders.ts'
import { projectParentCounts } from '../tags/read-tags.ts'
import { projectSince, sinceOf } from './since.ts'
import type { SinceReader } from './since-reader.ts'
import { decodeCursor, encodeCursor, readSinceSidecar, recordSinceAnchor, type SinceCursor } from './since-start.ts'
import type { KnownTags, TagsSince } from './since-tags.ts'
import { threadRead } from './thread-read.ts'
import { threadWrite } from './thread-write.ts'

/**
 * Padded to 64 digits so that isHash in decodeCursor takes it for a save, with the number still
 * readable at the end.
 */
const save = (number: number) => String(number).padStart(64, '0')
const CURSOR: SinceCursor = { branch: 'b'.repeat(32), revision: save(5), number: 5, tags: 3, threads: 2 }

/**
 * The changes are spread last, so a test replaces just the answers it is about.
 */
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
    // Looks only at the end of the range: 5 to 6 gives a.txt, while both 6 to 7 and the whole 5 to
    // 7 give b.txt.
    diff: async (_, to) =>
      to === save(6) ? [{ path: 'a.txt', action: 'modify' }] : [{ path: 'b.txt', action: 'add' }],
    // An empty list still counts as changes: no tags are told, yet the point moves from 3 to 4.
    tagsSince: async () => ({ version: 4, changes: [] }),
    threadsSince: async () => ({ version: 6, entries: [], clocks: [] }),
    superposedAt: async () => '',
    knownTags: () => null,
    unsent: async () => [],
    ...changes,
  }
}

test('a save that lands while the news are read is told by the next answer', async () => {
  const { saves, now, cursor } = await sinceOf(reader(), CURSOR)
  // The rows are 8, 7, 6, 5, 4: the slice starts at the head, index 1, and ends before save 5,
  // index 3.
  expect(saves.map(({ number }) => number)).toEqual([7, 6])
  expect(now).toMatchObject({ revision: save(7), number: 7 })
  expect(decodeCursor(` ${cursor}\n`)).toEqual({ ...CURSOR, revision: save(7), number: 7, tags: 4, threads: 6 })
})

test('the news can be narrowed to what was changed here', async () => {
  // Paths are compared in lower case, but the answer keeps the spelling A.txt. Save 6 stays
  // because its own diff names a.txt; the file list is empty because the diff from 5 to 7 names
  // only b.txt.
  const { saves, files, mine } = await sinceOf(reader({ unsent: async () => ['A.txt'] }), CURSOR, { mine: true })
  expect([saves.map(({ number }) => number), files, mine]).toEqual([[6], [], ['A.txt']])
})

test('clashes are told by what their record holds at both ends, and a record that cannot be read is no settled clash', async () => {
  const record = (...paths: string[]) =>
    JSON.stringify({ v: 1, paths: Object.fromEntries(paths.map(path => [path, {}])) })
  const diff = async () => [{ path: SUPERPOSED_FILE, action: 'modify' }]
  // Number 5 is the cursor's end, any other the head's. The path in both records is neither opened
  // nor settled.
  const superposedAt = async (number: number) => (number === 5 ? record('old', 'both') : record('both', 'new'))
  const { superpositions } = await sinceOf(reader({ diff, superposedAt }), CURSOR)
  expect(superpositions).toEqual({ opened: ['new'], settled: ['old'] })
  // Were the failure read as an empty record, clashes that still stand would be told as settled.
  const unread = reader({ diff, superposedAt: () => Promise.reject(new Error('no answer')) })
  await expect(sinceOf(unread, CURSOR)).rejects.toThrow('no answer')
})

test('while the board cannot be read, its news begin where they did', async () => {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  // The order matters: the second call gets 0, the sign of an unread board, and falls back to the
  // 7 that the first one wrote.
  for (const batch of [7, 0]) await recordSinceAnchor(root, 'a'.repeat(32), Promise.resolve(batch))
  expect(readSinceSidecar(root)).toEqual({ tags: 0, threads: 7 })
})

/**
 * File c has no words and is known only by its place here, which is where its path comes from when
 * a change names just its id.
 */
const KNOWN: KnownTags = {
  version: 3,
  files: [
    { id: 'a', path: 'a.txt', tags: ['x'] },
    { id: 'b', path: 'b.txt', tags: ['x'] },
  ],
  folders: [{ path: 'Docs', tags: ['y'] }],
  here: { local: { c: 'c.txt' } },
}
/**
 * This group has expired, so file a counts as unchanged although the vault still lists it.
 */
const past = { parents: [], tags: ['z'], expires: 1 }

// In the first case file/a moves behind folder/docs, since a repeated key is put at the end. In
// the last, the copy's version 4 is newer than the cursor's 3, so nothing is compared and all tags
// are told.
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

// encodeCursor checks nothing, so these values reach decodeCursor, which has to refuse them.
test.each([
  ['upper case', { branch: 'B'.repeat(32) }],
  ['a negative number', { number: -1 }],
  ['half a version', { tags: 1.5 }],
])('a cursor with %s is none', (_, wrong) => expect(decodeCursor(encodeCursor({ ...CURSOR, ...wrong }))).toBeNull())

test('something odd among the news of the cloud hides none of the others, now or later', async () => {
  const cloud = await startCloud()
  const ann = member(cloud, 'Ann')
  const team = cloud.team('Odd', 'ann@example.com:admin')
  const { folder, id } = await hostedProject(cloud, ann, 'odd', { 'src/a.txt': 'a\n' }, { team })
  await threadWrite(folder, { project: true }, 'a post')

  const thread = { tk: 't', level: 'project', key: id }
  const entries = [null, { text: 'without an id' }, { id: 'e1', at: 1, text: 'kept', author: null }]
  // News of the board pair each entry with its thread; reading one thread gives the entries bare,
  // as further down.
  const posts = entries.map(entry => ({ thread, entry }))
  const folders = [null, { path: 'src', parented: [null, { tags: ['draft'] }] }, { tags: ['lost'] }]
  await cloud.rule({ path: '/board', status: 200, json: { message: 'back soon' }, times: 1 })
  // Without a version there is no point to go on from, so the whole answer is refused.
  expect(await projectSince(folder)).toEqual({ ok: false, error: 'the answer for the board has no version' })
  await cloud.rule({ path: '/board', status: 200, json: { version: 9, thread, entries: posts }, times: 1 })
  await cloud.rule({ path: '/tags', status: 200, json: { version: 9, folders } })
  // Arrays must match in length here too, so an odd entry, group or folder that slipped through
  // would fail this.
  expect(await projectSince(folder)).toMatchObject({
    tags: [{ path: 'src', parented: [{ tags: ['draft'] }] }],
    threads: { entries: [{ entry: { text: 'kept' } }] },
  })
  await cloud.rule({ path: '/board', status: 200, json: { thread, entries } })
  expect(await threadRead(folder, { project: true })).toMatchObject({ entries: [{ text: 'kept' }] })
  expect(await projectParentCounts(folder)).toMatchObject({ bare: [{ tag: 'draft', folders: 1 }] })
  // A refused history makes the whole answer a refusal, not news without saves.
  await cloud.rule({ path: '/history', status: 403, json: { message: 'no' } })
  expect(await projectSince(folder)).toMatchObject({ ok: false })
})
