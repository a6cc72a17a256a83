import { sep } from 'node:path'
import { expect, test } from 'vitest'
import { parseDuration } from '../../base/durations.ts'
import { normalTag, tagList } from '../rules/tag-word.ts'
import { filterTags, type TagQuery } from './find-tagged-files.ts'
import { parentCounts, tagCounts, tagsOfPath } from './read-tags.ts'
import { emptyCopy } from './tag-copy.ts'
import { expandPaths, globTest, normalTagPath } from './tag-paths.ts'
import type { ParentedTags, TagCopy } from './tag-records.ts'

const group = (parents: string[], tags: string[], rest: Partial<ParentedTags> = {}) => ({ parents, tags, ...rest })

const FILES = ['src/a.ts', 'src/deep/b.ts', 'Docs/C.md', 'notes.txt']
const COPY: TagCopy = {
  ...emptyCopy(),
  files: [
    { id: 'a', path: 'src/a.ts', tags: ['draft', 'status:open'], parented: [group(['ai', 'codex'], ['reviewed'])] },
    { id: 'b', path: 'was/b.ts', tags: ['draft', 'reviewed'] },
    { id: 'c', path: 'Docs/C.md', tags: [], parented: [group(['ai'], ['reviewed'], { expires: Date.now() - 1 })] },
    { id: 'gone', path: 'gone.txt', tags: ['draft'] },
  ],
  folders: [
    { path: 'src', tags: ['ours'] },
    { path: 'gone', tags: ['draft'] },
  ],
  here: { revision: '', version: 0, local: { a: 'src/a.ts', b: 'src/deep/b.ts', c: 'Docs/C.md' } },
}
const walk = (folder: string) => FILES.filter(path => folder === '' || path.startsWith(`${folder}/`))
const isHere = (folder: string) => folder !== 'gone'

test.each<[TagQuery, string[]]>([
  [{ all: ['DRAFT '] }, ['src/a.ts', 'src/deep/b.ts']],
  [{ all: ['draft', 'reviewed'] }, ['src/a.ts', 'src/deep/b.ts']],
  [{ all: ['reviewed'], parents: ['ai'] }, ['src/a.ts']],
  [{ any: ['status:open', 'ours'] }, ['src', 'src/a.ts']],
  [{ none: ['draft'] }, ['Docs/C.md', 'notes.txt']],
  [{ under: ['ours'], none: ['status:open'] }, ['src/deep/b.ts']],
  [{ parents: ['codex'] }, ['src/a.ts']],
  [{ all: ['draft'], notParents: ['ai'] }, ['src/deep/b.ts']],
  [{ prefix: './src/', name: '*.ts' }, ['src/a.ts', 'src/deep/b.ts']],
  [{ name: 'deep/?.ts' }, ['src/deep/b.ts']],
  [{}, ['Docs/C.md', 'notes.txt', 'src/a.ts', 'src/deep/b.ts']],
])('asked for %j, it finds %j', (query, expected) => {
  const { files, folders, elsewhere } = filterTags(COPY, query, walk, isHere)
  expect([...folders, ...files].map(({ path }) => path)).toEqual(expected)
  expect(elsewhere).toBe(1)
})

test('words are counted once for each file and folder that is here', () => {
  expect(tagCounts(COPY, isHere)).toEqual([
    { tag: 'draft', files: 2, folders: 0 },
    { tag: 'reviewed', files: 2, folders: 0 },
    { tag: 'ours', files: 0, folders: 1 },
    { tag: 'status:open', files: 1, folders: 0 },
  ])
  const reviewed = { tag: 'reviewed', parents: ['ai', 'codex'], files: 1, folders: 0 }
  expect(parentCounts(COPY, isHere).parents).toEqual([
    { parent: 'ai', files: 1, folders: 0, tags: [reviewed] },
    { parent: 'codex', files: 1, folders: 0, tags: [reviewed] },
  ])
  expect(tagsOfPath(COPY, `SRC${sep}deep//b.ts`)).toEqual({ kind: 'file', tags: ['draft', 'reviewed'] })
  expect(tagsOfPath(COPY, 'notes.txt')).toEqual({ kind: null, tags: [] })
})

test('words, paths and patterns are read as people type them', () => {
  expect(normalTag('  On  Paper ')).toBe('on paper')
  expect(tagList(['a,b', 'B', ' '])).toEqual(['a', 'b'])
  expect(normalTagPath(`.${sep}src${sep}${sep}a.txt`)).toBe('src/a.txt')
  expect([globTest('src/**/*.md')('src/x/y/A.md'), globTest('src/**/*.md')('src/a.mdx')]).toEqual([true, false])
  expect([globTest('*.txt')('docs/a.txt'), globTest('a[1].txt')('a1.txt')]).toEqual([false, false])
  expect(expandPaths(['Src/A.ts', 'src/*.ts', '*.zip'], walk)).toEqual({ paths: ['Src/A.ts'], unmatched: ['*.zip'] })
})

test.each([
  ['1h30m', 5_400_000],
  ['0.5D', 43_200_000],
  ['1w 2d', 777_600_000],
  ['400d', 34_560_000_000],
  ['401d', null],
  ['59s', null],
  ['h', null],
  ['1y', null],
])('"%s" lasts %s ms', (text, ms) => expect(parseDuration(text)).toBe(ms))
