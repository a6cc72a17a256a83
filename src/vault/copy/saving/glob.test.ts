import { expect, test } from 'vitest'
import { globRegex } from './glob.ts'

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
