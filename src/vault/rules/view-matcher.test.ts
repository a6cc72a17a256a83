/*
 * Checks the matcher's verdicts against hand-written tables and against a plain reference that
 * tries the rules in turn. Rules are compiled once and then asked about several paths, so folder
 * decisions remembered between questions are tested as well. Further cases cover globs with many
 * wildcards, the probe name and the least depth.
 */
import { expect, test } from 'vitest'
import { compileViewLines, inViewUnder, PROBE_CHILD, type ViewRule, viewMinDepth } from './view-matcher.ts'

// A path ending in "/" is asked as a folder.
test.each<[string, string, string, string]>([
  ['a kept folder', '** !/docs/', 'docs/ docs/a.txt Docs/A.TXT docs/x/y/z', 'docs src/ src/x.txt'],
  ['a kept inner folder', '** !/a/b/', 'a/b/ a/b/c.txt', 'a/ a/other.txt'],
  ['a kept name at the root only', '** !*.md', 'readme.md', 'notes/readme.md'],
  ['an anchored folder', '/build/', 'build src/build/', 'build/ build/x'],
  ['a folder at any depth', 'build/', 'build', 'build/ src/build/ src/build/x'],
  ['** between folders', '/a/**/b', 'a b a/x', 'a/b a/x/y/b'],
  ['** at the end', 'a/**', 'a', 'a/x a/x/y'],
  ['a name put back anywhere', '*.log !**/keep.log', 'keep.log a/keep.log', 'a/x.log'],
  ['put-backs without effect', '** !** !**/a/b', '', 'a a/b'],
  ['everything put back', '** !/**', 'a a/b', ''],
  ['literal braces', '{x*,y}', 'xz', 'x* y'],
  ['a class', 'file[0-9].txt [!a]bc', 'filex.txt abc', 'file7.txt xbc'],
  ['an impossible class', '[z-a]', 'z', '[z-a]'],
  ['the later rule wins', '/a/ !/a/keep/ /a/keep/tmp/', 'a/keep/x', 'a/x a/keep/tmp/x'],
  ['an earlier put-back never returns', '!/a/b/ /a/', 'c', 'a/b/x'],
  ['no rules', '', 'a a/b/c', ''],
])('%s (%s)', (_, rules, kept, left) => {
  // An empty rules text splits into one blank line, which compiles to no rule, and then everything
  // is in view.
  const compiled = compileViewLines(rules.split(' '))
  const verdict = (path: string) => `${path}: ${inViewUnder(compiled, path, path.endsWith('/'))}`
  const list = (text: string) => text.split(' ').filter(Boolean)
  expect(list(kept).map(verdict)).toEqual(list(kept).map(path => `${path}: true`))
  expect(list(left).map(verdict)).toEqual(list(left).map(path => `${path}: false`))
})

test('looking rules up answers as trying every rule in turn does', () => {
  const globs = ['a', 'b', 'ab', '*', '**', 'a*', '*b', '?', '[ab]', '{a,b}', 'a**b', '*a*b*', '{a,ab}*{b,ba}?']
  const names = ['a', 'b', 'ab', 'B', 'ba', 'abba']
  let seed = 1
  // The fixed seed makes each run ask the same questions, so a failure can be repeated. The
  // products stay far below 2^53 and are therefore exact.
  const below = (most: number) => (seed = (seed * 48_271) % 2_147_483_647) % most
  const path = (parts: string[]) => Array.from({ length: 1 + below(3) }, () => parts[below(parts.length)]).join('/')
  for (let view = 0; view < 1000; view++) {
    const line = () => ['', '!', '/', '!/'][below(4)] + path(globs) + ['', '/'][below(2)]
    const lines = [['**', ''][below(2)] as string, ...Array.from({ length: 1 + below(5) }, line)]
    const rules = compileViewLines(lines)
    for (let asked = 0; asked < 10; asked++) {
      const [at, isDir] = [path(names), below(2) === 1]
      expect([lines, at, isDir, inViewUnder(rules, at, isDir)]).toEqual([lines, at, isDir, oneByOne(rules, at, isDir)])
    }
  }
})

function oneByOne(rules: ViewRule[], path: string, isDir: boolean): boolean {
  const segments = path.toLowerCase().split('/')
  let state = { excluded: false, decidedAt: 0 }
  for (const [above, name] of segments.entries()) {
    const [parent, here] = [state, segments.slice(0, above + 1).join('/')]
    // Below an excluded folder the search starts at the rule that shut it: with `!/a/b/` before
    // `/a/`, the earlier put-back is passed over and `a/b` stays out.
    for (let at = parent.excluded ? parent.decidedAt : 0; at < rules.length; at++) {
      const { glob, rx, negated, directory, filename, minDepth } = rules[at] as ViewRule
      const text = filename ? name : here
      // A rule is open only if it would flip the state, and a bare name puts nothing back under an
      // excluded folder.
      const isOpen = negated === state.excluded && !(filename && negated && parent.excluded) && minDepth <= above + 1
      const isKind = !directory || isDir || above + 1 < segments.length
      if (isOpen && isKind && (rx ? rx.test(text) : glob === text)) state = { excluded: !negated, decidedAt: at }
    }
  }
  return !state.excluded
}

test('a pattern made to backtrack holds nobody up', () => {
  const rules = compileViewLines([`${'*a'.repeat(12)}*b*a`, `/${'{a,aa}'.repeat(60)}b`])
  expect(inViewUnder(rules, 'a'.repeat(200))).toBe(true)
  // The second glob takes 60 to 120 letters `a` before the `b`: 200 are too many, 100 fit. The
  // first needs a `b` and then a closing `a`, which none of these names has.
  expect(inViewUnder(rules, `${'a'.repeat(200)}b`)).toBe(true)
  expect(inViewUnder(rules, `${'a'.repeat(100)}b`)).toBe(false)
})

test('the probe name is decided by wide rules only', () => {
  expect(inViewUnder(compileViewLines(['**', '!/a/']), PROBE_CHILD)).toBe(false)
  expect(inViewUnder(compileViewLines(['**', '!/a/']), `a/${PROBE_CHILD}`)).toBe(true)
})

test.each([
  ['a/**/b', 2],
  ['a/**', 2],
  ['**/b', 1],
  ['a/b/**', 3],
])('%s needs %i segments', (glob, depth) => {
  expect(viewMinDepth(glob, false)).toBe(depth)
})
