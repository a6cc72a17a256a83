import { expect, test } from 'vitest'
import { selectChanges } from './named-changes.ts'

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
