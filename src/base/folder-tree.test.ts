import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { buildTree } from './folder-tree.ts'

test('a tree lists folders before files and leaves out what is not the person’s own', () => {
  const root = tempFolder()
  mkdirSync(join(root, 'src', 'node_modules'), { recursive: true })
  mkdirSync(join(root, '.quarn'))
  writeFileSync(join(root, 'a.txt'), 'four')
  writeFileSync(join(root, 'src', 'b.txt'), '')
  expect(buildTree(root)).toEqual({
    entries: [
      { n: 'src', c: [{ n: 'b.txt', s: 0 }] },
      { n: 'a.txt', s: 4 },
    ],
    truncated: false,
  })
})

test('a tree stops at 4000 entries and at 8 levels, and says so', () => {
  const wide = tempFolder()
  for (let i = 0; i < 4100; i++) writeFileSync(join(wide, `${i}`), '')
  const tree = buildTree(wide)
  expect([tree.entries.length, tree.truncated]).toEqual([4000, true])

  const deep = tempFolder()
  mkdirSync(join(deep, '1/2/3/4/5/6/7/8/9'), { recursive: true })
  expect(JSON.stringify(buildTree(deep))).toContain('{"n":"9","c":[]}')
  expect(buildTree(deep).truncated).toBe(true)
})
