import { writeFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { engineSettingsPath, readEngineSettings } from '../../install/engine-settings.ts'
import {
  downloadLimitGet,
  downloadLimitSet,
  downloadVerdict,
  keptWeight,
  subprojectWords,
  unknownSizeVerdict,
} from './download-limit.ts'

const GIB = 1024 ** 3

beforeEach(() => become(newPerson('Ann')))

test.each([
  [120, 200, false, 'over_limit'],
  [120, 200, true, null],
  [120, 100, true, 'no_room'],
  [99, null, false, null],
])('%i GiB with %s GiB free, agreed %s: %s', (size, free, yes, code) => {
  const verdict = downloadVerdict(size * GIB, free === null ? null : free * GIB, yes)
  expect(verdict.go ? null : verdict.code).toBe(code)
})

test('the limit is kept beside the other settings, can be nothing at all, or off', () => {
  expect(downloadLimitGet()).toEqual({ limit: 100 * GIB, isDefault: true })
  writeFileSync(engineSettingsPath(), '{"other": 1}')
  expect(downloadLimitSet(0)).toEqual({ ok: true, limit: 0 })
  expect([downloadVerdict(0, null).go, downloadVerdict(1, null).go, downloadVerdict(1, null, true).go]).toEqual([
    true,
    false,
    true,
  ])
  expect(downloadLimitSet(-1)).toMatchObject({ ok: false, error: 'a download limit is a size, or off' })
  downloadLimitSet(null)
  expect(downloadLimitGet()).toEqual({ limit: null, isDefault: false })
  expect(readEngineSettings()).toEqual({ other: 1, downloadLimit: null })
})

test.each([
  [150, 4000, false],
  [250, 4000, true],
  [1.9, 20, false],
  [2, 20, true],
  [null, 20, true],
])('an unknown size with %s GiB free of %i: %s', (free, disk, go) => {
  expect(unknownSizeVerdict(free === null ? null : free * GIB, disk * GIB).go).toBe(go)
})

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
  expect(await weigh('docs/', 'docs/b.txt', '\\A.txt', 'art\\raw\\x.psd', 'art/raw/y.psd')).toBe(957)
  expect(read).toHaveBeenCalledTimes(3)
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
