/*
 * Checks the matching rules with plain strings and hand-made rows, so no case touches the disk.
 * Globs come first, then whole queries built on them, followed by lookup words, scores, scopes,
 * endings, bounds and sorting. Expected scores and times are exact numbers, so changing a weight
 * or a rounding step breaks them.
 */
import { describe, expect, test } from 'vitest'
import { hasExtensionOf } from './file-types.ts'
import { applyPosixFilters, parseRelativeTime, resolveTimeFilter, scoreMatch, sortRows } from './filter-and-sort.ts'
import { globToRegExp, lookupWords, matchesAllQueryWords } from './matches-query.ts'
import { isInScope, isSkipped, normalizeScopeParam } from './where-to-search.ts'

// A bracket that never closes is literal, so `a[b` matches only itself. The reversed range `[z-a]`
// makes the RegExp constructor throw, and the fallback is unanchored, which is why text after it
// still matches.
test.each([
  ['*.{jpg,png}', 'a.JPG', true],
  ['*.{jpg,png}', 'x/a.jpg', false],
  ['[!a]*', 'b.txt', true],
  ['[!a]*', 'a.txt', false],
  ['a[b', 'a[b', true],
  ['a[b', 'ab', false],
  ['photo?.(1)', 'photo7.(1)', true],
  ['a{b*,c?}d', 'acxd', true],
  // No pattern, and so its own text.
  ['[z-a]*', '[z-a]* of all', true],
  ['[z-a]*', 'm', false],
])('the glob %s on %s: %s', (glob, name, matches) => {
  expect(globToRegExp(glob).test(name)).toBe(matches)
})

// Folders are compared from the nearest upwards, and only the topmost one may match by its end:
// `pp/main` fits `app`, while `src/main` fails because `app` lies between. A leading slash
// requires every folder, so `/u/src/app/main` fails on the leftover `home`.
test.each([
  ['app/main', true],
  ['pp/main', true],
  ['src/main', false],
  ['src/**/main', true],
  ['**/main', true],
  ['/home/u/src/app/main', true],
  ['/u/src/app/main', false],
  ['/**/app/*.txt', true],
  ['app\\ma', true],
  ['MAIN txt', true],
  ['main absent', false],
  ['m*.txt', true],
  ['m*', true],
  ['ain*', false],
])('the query %s on /home/u/src/app/main.txt: %s', (query, matches) => {
  expect(matchesAllQueryWords(query)('/home/u/src/app/main.txt')).toBe(matches)
})

test('a name typed with joined accents finds one stored with them apart', () => {
  expect(matchesAllQueryWords('\u00fcbung')('/home/u/U\u0308bung.txt')).toBe(true)
})

test('each word is looked up by its longest plain text', () => {
  // `a[1].txt` stays whole because brackets alone make no glob; `**` has no plain text and drops
  // out.
  expect(lookupWords('src/*report*.{pdf,doc} a[1].txt ** app/')).toEqual(['report', 'a[1].txt', 'app'])
})

// First row: 100 for the bare name, 50 for containing the query, 20 for starting with it, 18 for
// covering 6 of 10 letters, 13 for shortness, less 5 path pieces, gives 196.
test.each([
  ['/home/u/docs/report.pdf', 'report', 196],
  ['/home/u/old_report_2019.pdf', 'report', 67],
  ['/home/u/Documents/Quarterly Report.docx', 'quarterly report', 97],
  ['/home/u/docs/Re\u0301sume\u0301.pdf', 'r\u00e9sum\u00e9', 196],
])('%s scores for "%s"', (path, query, score) => {
  expect(scoreMatch(path, query)).toBe(score)
})

test('scopes name folders that stand anywhere in a path; what is installed or built is never shown', () => {
  expect(normalizeScopeParam(['\\Documents\\ plans ', 7, ' / '])).toEqual(['Documents/plans'])
  expect(normalizeScopeParam('/')).toBeUndefined()
  expect(isInScope('/home/u/plans/x/Documents/a.txt', ['Documents/plans'])).toBe(true)
  expect(isInScope('/home/u/planned/Documents/a.txt', ['Documents/plans'])).toBe(false)
  expect(isInScope('/Users/u/Cafe\u0301/a.txt', ['Caf\u00e9'])).toBe(true)
  // Skipped names are compared in exact case, so `Dist` stays visible.
  expect(['/h/node_modules/a', '/h/dist', '/h/_index-7/a', '/h/Dist/a'].map(isSkipped)).toEqual([
    true,
    true,
    true,
    false,
  ])
})

test('types are words or endings, in any letter case', () => {
  const paths = ['/a.PDF', '/b.mp4', '/pdf']
  const of = (type: string) => paths.filter(hasExtensionOf(type))
  expect([of('Pdf'), of('Video'), of('repo')]).toEqual([['/a.PDF'], ['/b.mp4'], paths])
})

describe('bounds', () => {
  const now = Date.UTC(2027, 0, 2, 12)
  const seconds = now / 1000
  // `2026` is read as a year before it could count as seconds; a month is 30 days.
  test.each([
    ['30m', seconds - 1800],
    ['2M', seconds - 60 * 86_400],
    ['5 d', seconds - 5 * 86_400],
    ['2026-12-31', Date.UTC(2026, 11, 31) / 1000],
    ['2026', Date.UTC(2026) / 1000],
    ['1798851387', 1_798_851_387],
    ['-1.5', -2],
    ['yesterday', undefined],
    ['', undefined],
  ])('the time "%s"', (text, at) => {
    expect(parseRelativeTime(text, now)).toBe(at)
  })

  test('folders have no size, and what has no time is older than any', () => {
    expect(resolveTimeFilter(Number.NaN)).toBeUndefined()
    const folder = { path: '/f', size: -1, isDir: true }
    const old = { path: '/old.TXT', size: 9, isDir: false, modified: 100 }
    const rows = [folder, old]
    // Even a minimum of 0 drops folders.
    expect(applyPosixFilters(rows, { minSize: 0 })).toEqual([old])
    expect(applyPosixFilters(rows, { modifiedAfter: 50 })).toEqual([old])
    expect(applyPosixFilters(rows, { modifiedBefore: '7d' })).toEqual(rows)
    expect(applyPosixFilters(rows, { extensions: ['.txt'] })).toEqual(rows)
    expect(applyPosixFilters(rows, { extensions: ['md'] })).toEqual([folder])
  })
})

test('rows are sorted by base letters, and equal ones keep their order', () => {
  const rows = ['/1/b', '/2/\u00c4', '/3/a', '/4/C'].map((path, size) => ({ path, size, isDir: false }))
  const paths = (by?: string) => sortRows(rows, by).map(row => row.path)
  expect(paths('name')).toEqual(['/2/\u00c4', '/3/a', '/1/b', '/4/C'])
  expect(paths('size')).toEqual(['/4/C', '/3/a', '/2/\u00c4', '/1/b'])
  // `constructor` is inherited by every plain object, so the lookup must accept own keys only.
  expect(paths('constructor')).toEqual(rows.map(row => row.path))
})
