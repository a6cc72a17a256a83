import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { applyTagRing, refreshTags } from './refresh-tags.ts'
import { changeCopy, emptyCopy, readCopy } from './tag-copy.ts'
import type { FetchedTags, TagChanges, TagCopy, TagIO } from './tag-records.ts'

const changed = (id: string, path: string, tags: string[]): TagChanges => [[`file/${id}`, { path, tags }]]
const whole = (version: number): FetchedTags => ({
  status: 200,
  etag: `"${version}"`,
  body: { ...emptyCopy(), version, files: [{ id: 'a', path: 'a.txt', tags: [`v${version}`] }] },
})

/** A copy at version 7 whose vault gives these answers in turn; `asked` are the questions. */
function copyAt(kept: Partial<TagCopy>, answers: FetchedTags[]) {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  writeFileSync(join(root, 'moved.txt'), 'a')
  const files = [{ id: 'a', path: 'a.txt', tags: ['old'] }]
  changeCopy(root, () => ({ ...emptyCopy(), version: 7, etag: '"7"', files, ...kept }))
  const asked: unknown[] = []
  const io: TagIO = {
    root,
    async fetchCopy(etag, since) {
      asked.push([etag, since])
      return answers.shift()!
    },
    postTagCalls: async () => [],
    // The file was moved here.
    fileIds: async paths => new Map(paths.filter(path => path === 'moved.txt').map(path => [path, 'a'])),
    revision: async () => 'save',
  }
  const refresh = () => refreshTags(io, () => ['moved.txt'])
  return { root, io, asked, refresh, tags: () => readCopy(root)!.files.map(({ tags }) => tags.join()) }
}

test('changes are made in the kept tags, and a moved file keeps its own', async () => {
  const changes = { since: 7, version: 9, changes: changed('b', 'b.txt', ['new']) }
  const copy = copyAt({}, [{ status: 200, etag: '"9"', changes }])
  expect(await copy.refresh()).toEqual({ ok: true, changed: true, version: 9 })
  expect(copy.asked).toEqual([['"7"', 7]])
  expect(copy.tags()).toEqual(['old', 'new'])
  expect(readCopy(copy.root)!.here).toEqual({ revision: 'save', version: 9, local: { a: 'moved.txt' } })
})

test('while the engine does not answer, tagged files stay where they were, and are looked for again', async () => {
  const here = { revision: 'before', version: 7, local: { a: 'a.txt' } }
  const copy = copyAt({ here }, [{ status: 304 }, { status: 304 }])
  const { fileIds } = copy.io
  copy.io.fileIds = async () => {
    throw new Error('stopped')
  }
  expect(await copy.refresh()).toMatchObject({ ok: true })
  expect(readCopy(copy.root)!.here).toEqual(here)
  copy.io.fileIds = fileIds
  expect(await copy.refresh()).toMatchObject({ ok: true })
  expect(readCopy(copy.root)!.here).toEqual({ revision: 'save', version: 7, local: { a: 'moved.txt' } })
})

test('the place of a file is kept when its last word is taken off: the news of that name it by its id', async () => {
  const here = { revision: 'save', version: 7, local: { a: 'moved.txt' } }
  const copy = copyAt({ here }, [])
  await applyTagRing(copy.io, { prev: 7, seq: 8, changes: [['file/a', null]] })
  expect(readCopy(copy.root)!).toMatchObject({ files: [], here: { version: 8, local: here.local } })
})

test('an answer older than what was written here is asked for again, and not taken when it stays so', async () => {
  const copy = copyAt({ written: 8, writtenAt: Date.now() - 10_000 }, [whole(7), whole(7)])
  expect(await copy.refresh()).toEqual({ ok: true, changed: false, version: 7 })
  expect(copy.asked).toEqual([
    ['"7"', 7],
    [null, null],
  ])
  expect(copy.tags()).toEqual(['old'])
})

test('what another process wrote meanwhile stays when it is newer', async () => {
  const copy = copyAt({}, [whole(8)])
  const { revision } = copy.io
  copy.io.revision = () => {
    changeCopy(copy.root, now => ({ ...now!, version: 9, files: [] }))
    return revision()
  }
  expect(await copy.refresh()).toEqual({ ok: true, changed: false, version: 9 })
  expect(copy.tags()).toEqual([])
})

test.each([
  ['the next one is applied', { prev: 7, seq: 8 }, { changed: true, version: 8, read: false }, 0],
  ['an old one changes nothing', { prev: 5, seq: 6 }, { changed: false, version: 7, read: false }, 0],
  ['after a gap all is read', { prev: 8, seq: 9 }, { changed: true, version: 9, read: true }, 1],
])('of the rings about tags %s', async (_, ring, expected, questions) => {
  const copy = copyAt({}, [whole(9)])
  const said = { kind: 'tags', ...ring, changes: changed('a', 'a.txt', ['rung']) }
  expect(await applyTagRing(copy.io, said, () => [])).toMatchObject(expected)
  expect(copy.asked).toHaveLength(questions)
})

test('a file that took the place of a tagged one has none of its words', async () => {
  const copy = copyAt({}, [{ status: 304 }])
  copy.io.fileIds = async () => new Map([['a.txt', 'another']])
  await refreshTags(copy.io)
  expect(readCopy(copy.root)!.here.local).toEqual({})
})

test('words written here meanwhile stay', async () => {
  const copy = copyAt({}, [whole(8)])
  const { revision } = copy.io
  copy.io.revision = () => {
    changeCopy(copy.root, now => ({ ...now!, written: 9, writtenAt: Date.now(), files: [] }))
    return revision()
  }
  expect(await copy.refresh()).toMatchObject({ changed: false })
  expect(copy.tags()).toEqual([])
})

test('changes since another version are not taken for all of them', async () => {
  const changes = { since: 8, version: 9, changes: changed('b', 'b.txt', ['new']) }
  const copy = copyAt({}, [{ status: 200, etag: '"9"', changes }, whole(9)])
  await copy.refresh()
  expect(copy.tags()).toEqual(['v9'])
})
