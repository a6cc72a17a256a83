import { expect, test } from 'vitest'
import type { CopyRow } from './bundle-history.ts'
import { bundleWalk, type PageReader } from './bundle-history.ts'

/** Saves 1 to 6 of a line; 5 merges in s2, whose line left at 2 and itself merged t1. */
const PARENTS: Record<string, string[]> = {
  m6: ['m5'],
  m5: ['m4', 's2'],
  m4: ['m3'],
  m3: ['m2'],
  m2: ['m1'],
  m1: [],
  s2: ['s1', 't1'],
  s1: ['m2'],
  t1: ['m1'],
}
const NUMBERS: Record<string, number> = { s2: 4, s1: 3, t1: 2 }

function pages(size: number, failAt?: string): PageReader {
  return async (from = 'm6') => {
    const rows: CopyRow[] = []
    for (let at: string | undefined = from; at && rows.length < size; at = PARENTS[at]?.[0]) {
      if (at === failAt) return { ok: false, out: 'the vault went away', rows }
      rows.push({ revision: at, number: NUMBERS[at] ?? Number(at.slice(1)), parents: PARENTS[at] ?? [] })
    }
    return { ok: true, out: '', rows }
  }
}

test.each([
  ['everything', undefined, 'm6 m5 m4 m3 m2 m1 s2 s1 t1'],
  ['from save 3 on, on either side', 3, 'm6 m5 m4 m3 s2 s1'],
])('a branch carries %s', async (_, since, found) => {
  for (const size of [2, 3, 100]) {
    const walked = await bundleWalk(pages(size), size, since)
    expect(walked.error === undefined && [walked.head.revision, [...walked.seen.keys()].join(' ')]).toEqual([
      'm6',
      found,
    ])
  }
})

test.each([
  ['m2', false],
  ['s1', true],
])('a history that breaks off at %s is no shorter history', async (failAt, side) => {
  expect(await bundleWalk(pages(3, failAt), 3)).toEqual({ error: 'the vault went away', side })
})

test('a branch with nothing from that save on has none to carry', async () => {
  expect(await bundleWalk(pages(3), 3, 7)).toEqual({ error: 'no saves', side: false })
})
