import { expect, test } from 'vitest'
import { globRegex, selectChanges } from './named-changes.ts'

const FILES = ['src/Main.c', 'src/deep/a.c', 'top.c', 'pages/[id].tsx', 'pages/i.tsx', 'app/[slug]/page.tsx', ' lead']
const CHANGES = FILES.map(rel => ({
  path: `/copy/${rel}`,
  rel,
  change: 'M' as const,
  root: '/copy',
  rootLabel: 'copy',
}))

test.each([
  ['./SRC\\main.c', ['src/Main.c']],
  ['src', ['src/Main.c', 'src/deep/a.c']],
  ['*.c', ['top.c']],
  ['**/*.c', ['src/Main.c', 'src/deep/a.c', 'top.c']],
  ['/copy/src/deep', ['src/deep/a.c']],
  ['pages/[id].tsx', ['pages/[id].tsx']],
  ['pages/[i]*', ['pages/i.tsx']],
  ['app/[slug]', ['app/[slug]/page.tsx']],
  [' lead', [' lead']],
  ['.', FILES],
  ['/', []],
  ['sr', []],
])('the name "%s" selects %j', async (name, selected) => {
  const { byRoot, unknown } = await selectChanges(CHANGES, [name])
  expect(byRoot.get('/copy') ?? []).toEqual(selected)
  expect(unknown).toEqual(selected.length > 0 ? [] : [name])
})

test.each([
  ['*.c', 'main.c', true],
  ['*.c', 'src/main.c', false],
  ['**/*.c', 'main.c', true],
  ['**/*.c', 'src/deep/main.c', true],
  ['src/**', 'src/deep/main.c', true],
  ['?.md', '/.md', false],
  ['[^a]*.md', 'b1.md', true],
  ['[^a]*.md', 'a1.md', false],
  ['a[b', 'a[b', true],
  ['a+(b)', 'a+(b)', true],
  ['[z-a]', 'z', undefined],
])('the glob %s on %s: %s', (pattern, path, matches) => {
  expect(globRegex(pattern)?.test(path)).toBe(matches)
})
