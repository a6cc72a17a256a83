/*
 * Pins down how the lines of a view are read, judged, written and edited, on plain strings and
 * arrays. Lines are joined into a text for the reader, and the editing tests hand its result
 * straight to the editor. Written lists carry a comment heading, so most comparisons leave it out
 * first.
 */
import { describe, expect, test } from 'vitest'
import {
  cleanViewRules,
  editedViewLines,
  explicitRule,
  readViewText,
  viewLinesFor,
  viewLinesForEntries,
  viewMeaning,
  viewRulesFor,
} from './view-lines.ts'
import { compileViewLines, inViewUnder } from './view-matcher.ts'

const fileOf = (lines: string[]) => `${lines.join('\n')}\n`

describe('a view file', () => {
  test.each([
    ['no rule but comments', '# mine\n\n', 'whole', []],
    ['keep-only with an anchored **', '/**\n!/docs/\n', 'keep', ['docs']],
    ['keep-only, one folder of it left out again', '**\r\n!/docs/\r\n/docs/old/\r\n', 'keep', ['docs']],
    ['exclude-these', '/dist/\n!/dist/keep.txt\n', 'exclude', ['dist']],
  ])('%s', (_, text, mode, paths) => {
    // In the third row `/docs/old/` is an entry too, but `paths` holds only what goes the way of
    // the mode, so a keep list names `docs` alone.
    expect(readViewText(text)).toMatchObject({ ok: true, exists: true, mode, paths })
  })

  test('keeps its comments and its own spelling in `rules`', () => {
    expect(readViewText('# mine\n  /A/ \n').rules).toEqual(['# mine', '  /A/ '])
  })

  // A text is faithful when rewriting its entries as a list gives the same lines: `!/a` would come
  // back as `!/a/`, and a repeat only once. Our own heading lifts the check of the last slash, so
  // `LICENSE` passes.
  test.each([
    ['as the list writes it', ['**', '!/a/', '!/b.txt'], true],
    ['a folder without its slash', ['**', '!/a'], false],
    ['a file without an extension, in a list of ours', viewLinesFor('keep', [{ path: 'LICENSE', dir: false }]), true],
    ['a folder with a dot, in a list of ours', viewRulesFor([{ path: 'site.com', dir: true }]).split('\n'), true],
    ['a file before its folder, in a list of ours', viewLinesFor('keep', ['a/b.txt', 'a']), true],
    ['a pattern', ['**', '!/a/', '!*.psd'], false],
    ['a bare name', ['**', '!a/'], false],
    ['the same path twice', ['**', '!/a/', '!/a/'], false],
    ['an inner folder before its outer one', ['/a/b/', '/a/'], false],
  ])('%s: says no more than a list is %s', (_, lines, faithful) => {
    expect(readViewText(fileOf(lines)).faithful).toBe(faithful)
  })
})

test('a list of put-backs alone is refused, since the engine would take everything', () => {
  // Comments do not count, so `# x` cannot stand in for the `**` that a keep list needs.
  expect(cleanViewRules(['# x', '!/docs/'])).toMatchObject({ ok: false })
  expect(cleanViewRules(['**', ' !/docs/ ', ''])).toEqual({ ok: true, cleaned: ['**', '!/docs/'] })
  expect(cleanViewRules(['/dist/'])).toMatchObject({ ok: true })
})

test('a list too long for a view is refused, not cut', () => {
  const names = (count: number) => Array.from({ length: count }, (_, at) => `/file ${at}`)
  expect(cleanViewRules(names(2000))).toEqual({ ok: true, cleaned: names(2000) })
  expect(cleanViewRules(names(2001))).toMatchObject({ ok: false, error: expect.stringContaining('at most 2,000') })
})

describe('writing lists', () => {
  test('ticked names are kept as they stand, whatever characters they hold', () => {
    const text = viewRulesFor([{ path: 'app/[slug].tsx' }, { path: '\\docs\\', dir: true }, { path: '../x' }])
    // The slice skips the two comment lines; the last empty string comes from the closing newline.
    expect(text.split('\n').slice(2)).toEqual(['**', '!/app/?slug?.tsx', '!/docs/', ''])
    expect(inViewUnder(compileViewLines(text.split('\n')), 'app/[slug].tsx')).toBe(true)
  })

  test('repeats are dropped and folders are told by their name', () => {
    const lines = viewLinesFor('keep', ['a/b.txt', 'a/b.txt/', 'notes', 'site.com/', { path: 'LICENSE', dir: false }])
    // `a/b.txt/` is the first path again once its slash is gone, and the first spelling wins. A
    // given `dir` or a closing slash outweighs the guess by dot.
    expect(viewMeaning(lines)).toEqual(['**', '!/a/b.txt', '!/notes/', '!/site.com/', '!/LICENSE'])
    expect(viewLinesFor('whole', ['a'])).toEqual([])
  })

  test('entries come outermost first, each with its own sign', () => {
    const lines = viewLinesForEntries('exclude', [
      { path: 'a/b', inView: true },
      { path: 'Z', inView: false },
      { path: 'a', inView: false },
    ])
    // Later rules win, so `/a/` written after `!/a/b/` would shut `b` out again.
    expect(viewMeaning(lines)).toEqual(['/a/', '/Z/', '!/a/b/'])
  })
})

describe('editing by name', () => {
  const edit = (lines: string[], change: { add?: string[]; remove?: string[] }) =>
    editedViewLines(readViewText(fileOf(lines)), change)

  // An added name that is already listed loses its old line and goes to the end, where it outranks
  // earlier rules; one already kept in a keep list stays put.
  test.each([
    ['adds to what is kept', ['**', '!/a/'], { add: ['b', 'a'] }, ['**', '!/a/', '!/b/']],
    ['takes an exclusion back into the list', ['**', '/a/x/', '!/a/'], { add: ['a/x'] }, ['**', '!/a/', '!/a/x/']],
    ['moves an exclusion to the end', ['/a/', '*.psd'], { add: ['a'] }, ['*.psd', '/a/']],
    ['leaves out what was put back', ['/a/', '!/a/x'], { add: ['a/x'] }, ['/a/', '/a/x/']],
    ['removes by name, however written', ['# a', '**', '!a/', '!/b/'], { remove: ['/a'] }, ['# a', '**', '!/b/']],
  ])('%s', (_, lines, change, wanted) => {
    expect(edit(lines, change)).toMatchObject({ ok: true, lines: wanted })
  })

  test('a whole view has no list to edit', () => {
    expect(edit([], { add: ['a'] })).toMatchObject({ ok: false })
  })
})

// A closing slash does not anchor: `build/` matches at any depth, while the inner slash ties `a/b`
// to the root.
test.each([
  ['**', true],
  ['!/docs/', true],
  ['a/b', true],
  ['build/', false],
  ['/a/*.txt', false],
  ['!', false],
])('%s names a plain path: %s', (line, plain) => {
  expect(explicitRule(line)).toBe(plain)
})
