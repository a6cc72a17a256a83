/*
 * Checks how chosen entries of a save are weighed from a paged folder listing, served here by a
 * counting fake reader, and how linked projects are put into words.
 */
import { expect, test, vi } from 'vitest'
import { keptWeight, subprojectWords } from './download-weight.ts'

test('chosen entries are weighed once, by the pages of the folders they lie in', async () => {
  const folders: Record<string, { path: string; size?: number; kind?: string }[][]> = {
    '': [[{ path: '/Docs/', size: 50, kind: 'dir' }], [{ path: 'a.txt', size: 7 }]],
    'art/raw': [[{ path: 'art/raw/x.psd', size: 900 }, { path: 'art/raw/y.psd' }]],
  }
  const read = vi.fn(async (route: string) => {
    const query = new URLSearchParams(route.split('?')[1])
    const pages = folders[query.get('prefix') ?? ''] ?? []
    const page = pages[Number(query.get('page'))]
    const text = JSON.stringify({ ok: true, header: { pages: pages.length }, nodes: page })
    return page ? { status: 200, text } : { status: 404, text: '' }
  })
  const weigh = (...paths: string[]) =>
    keptWeight(
      read,
      'f'.repeat(64),
      paths.map(path => ({ path })),
    )
  // Docs counts 50 and already holds docs/b.txt; a.txt adds 7 and x.psd 900, while y.psd has no
  // size and adds nothing: 957. Case and backslashes make no difference.
  expect(await weigh('docs/', 'docs/b.txt', '\\A.txt', 'art\\raw\\x.psd', 'art/raw/y.psd')).toBe(957)
  // Two pages for the top folder and one for art/raw, however many entries were chosen in each.
  expect(read).toHaveBeenCalledTimes(3)
  // Paths that name the top itself leave nothing to weigh, so 0; a folder that cannot be read
  // gives null, not a total that is too small.
  expect([await weigh('', '/'), await weigh('gone/x')]).toEqual([0, null])
})

test('subprojects are told by their names, with what they weigh', () => {
  const subprojects = [
    { name: 'art', project: 'a'.repeat(32), bytes: 3 * 1024 ** 2 },
    { name: null, project: 'b'.repeat(32), bytes: null },
    { name: 'shut', project: 'c'.repeat(32), bytes: 1, locked: true as const },
  ]
  expect(subprojectWords(subprojects)).toBe('art 3 MB, bbbbbbbb (size not known), shut (no access, lands empty)')
})
