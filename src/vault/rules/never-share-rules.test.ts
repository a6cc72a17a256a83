/*
 * Checks the never-share rules by hand-picked cases, by comparison with a slow but simple matcher,
 * and by time limits on lists made to be costly. The random cases come from a fixed seed, so a
 * failure comes back on the next run.
 */
import { expect, test } from 'vitest'
import { IGNORE_ESSENTIALS, NOTHING_MARKER } from './never-share-presets.ts'
import { dropNeverShared, ignoreTest, isNothingMarked, locksFor, rulesOfText } from './never-share-rules.ts'

// Each row holds the rules, a path and whether it is kept out. The path always counts as a file,
// which is why build/ does not catch build itself.
test.each([
  [['*.log', '!keep.log'], 'a/keep.log', false],
  [['*.log', '!keep.log'], 'a/b.log', true],
  [['build/', '!build/keep.txt'], 'build/keep.txt', false],
  [['/docs'], 'docs/a.md', true],
  [['/docs'], 'src/docs', false],
  [['docs'], 'src/docs/a.md', true],
  [['build/'], 'build/x.js', true],
  [['build/'], 'build', false],
  [['a/**/b'], 'a/b', true],
  [['a/**/b'], 'a/x/y/b', true],
  [['a/**/b'], 'a/xb', false],
  [['**/temp'], 'x/temp', true],
  [['src/*.ts'], 'src/deep/a.ts', false],
  [['a?c'], 'a/c', false],
  [['[ab].txt'], 'a.txt', false],
  [['*.LOG'], 'x.log', true],
  [['Tageb\u00fccher'], 'Tagebu\u0308cher/a.txt', true],
  [['*bu\u0308ch*'], 'Tageb\u00fccher', true],
  [['/'], 'a', false],
  [IGNORE_ESSENTIALS, '.env.example', false],
  [IGNORE_ESSENTIALS, 'deep/.env.live', true],
])('under %j the file %s is kept out: %s', (rules, path, kept) => {
  expect(ignoreTest(rules)(path, false)).toBe(kept)
})

test('a "!" line never brings a locked path back', () => {
  const lines = rulesOfText('\uFEFF# mine\r\n!.env\r\n  !id_rsa  \n\n!.git/\n')
  expect(lines).toEqual(['!.env', '!id_rsa', '!.git/'])
  // All three lines begin with "!", so none adds a lock; the locks come from the built-in lists
  // alone.
  const test = ignoreTest(lines, { locked: locksFor(lines) })
  expect(['.env', 'keys/id_rsa', '.git/config'].map(path => test(path, false))).toEqual([true, true, true])
  expect(dropNeverShared('!.ENV')('sub\\.env', false)).toBe(true)
})

test('the Nothing preset unlocks keys but not version control', () => {
  const lines = [`\uFEFF${NOTHING_MARKER} `, 'node_modules/', 'own/']
  expect(isNothingMarked(lines)).toBe(true)
  // node_modules/ is locked because it is one of the essentials; own/ is not.
  expect(locksFor(lines, true)).toEqual(['.git/', '.svn/', '.hg/', 'node_modules/'])
})

test('looking rules up answers as trying every rule in turn does', () => {
  const random = seeded(7)
  const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T
  const word = (letters: string[]) => Array.from({ length: 1 + Math.floor(random() * 5) }, () => pick(letters)).join('')
  for (let round = 0; round < 3000; round++) {
    const rules = Array.from(
      { length: 5 },
      () => pick(['', '', '!']) + word(['a', 'b', '/', '*', '**', '**/', '?', '.']),
    )
    // Slashes at the ends and doubled ones go, so /a//b/ becomes a/b; the simple matcher splits at
    // each slash and can't cope with empty parts.
    const path = word(['a', 'b', 'ab', '.', '/']).replace(/^\/+|\/+$|\/(?=\/)/g, '') || 'a'
    const isFolder = random() < 0.5
    // Rules and path stand on both sides only so that a failure shows them.
    expect([rules.join(' '), path, isFolder, ignoreTest(rules)(path, isFolder)]).toEqual([
      rules.join(' '),
      path,
      isFolder,
      byTryingEach(rules, path, isFolder),
    ])
  }
})

test('a pattern made to backtrack does not hold the walk up', () => {
  const test = ignoreTest([`/${'*a'.repeat(40)}b`, `${'**/a'.repeat(40)}/b`, `${'?*'.repeat(60)}.x`])
  const started = performance.now()
  expect(test(`${'a'.repeat(2000)}/${'a/'.repeat(100)}c`, false)).toBe(false)
  expect(performance.now() - started).toBeLessThan(5000)
})

test('each file is judged at once, however many globs end as it does', () => {
  const test = ignoreTest(Array.from({ length: 20_000 }, (_, at) => `cache-${at}-*.tmp`))
  const started = performance.now()
  // The numbers run 0, 20, 40 up to 39980, and those below 20,000 have a rule: half of the 2000
  // files.
  const kept = Array.from({ length: 2000 }, (_, at) => test(`src/cache-${at * 20}-a.tmp`, false))
  expect(kept.filter(Boolean)).toHaveLength(1000)
  expect(performance.now() - started).toBeLessThan(5000)
})

function byTryingEach(rules: string[], path: string, isFolder: boolean): boolean {
  const parts = path.split('/')
  let kept = false
  for (const rule of rules) {
    const body = rule.replace(/^!/, '').replace(/\/+$/, '')
    const foldersOnly = rule.endsWith('/')
    const glob = body
      .replace(/^\//, '')
      .replace(
        /\*\*\/|\*\*|\*|\?|\./g,
        one => ({ '**/': '(?:.*/)?', '**': '.*', '*': '[^/]*', '?': '[^/]' })[one] ?? '\\.',
      )
    const pattern = new RegExp(`${body.includes('/') ? '^' : '(?:^|/)'}${glob}$`)
    const matches = parts.some((_, index) => {
      const whole = index === parts.length - 1
      // A rule for folders only still counts on a part before the last, which must be a folder.
      return pattern.test(parts.slice(0, index + 1).join('/')) && (!foldersOnly || !whole || isFolder)
    })
    if (matches && body !== '') kept = !rule.startsWith('!')
  }
  return kept
}

/**
 * The seed must not be 0, or every number would be 0. The product stays far below 2^53, so it is
 * exact.
 */
function seeded(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 48271) % 2147483647
    return state / 2147483647
  }
}

// An x ends the row, so a search for slashes at the end that starts anew at each one would take
// some 45 billion steps.
test('a row of slashes in the list of a stranger holds nobody up', { timeout: 20_000 }, () => {
  expect(ignoreTest([`${'/'.repeat(300_000)}x`, 'b'])('b', false)).toBe(true)
})
