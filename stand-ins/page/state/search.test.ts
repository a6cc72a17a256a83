/*
 * Checks a search against made-up answers of Velloran, in two ways: by path among the files of one
 * project's newest save, and by message among the saves of several projects. Both tests load the
 * modules anew, so no signal or remembered list of paths carries over.
 */
import { expect, test, vi } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test.each([
  [true, [{ path: '/house/build/roof.txt', isDir: false }]],
  [
    false,
    [
      { path: '/house/build/roof.txt', isDir: false },
      { path: '/house/roof.png', isDir: false, isFar: true },
    ],
  ],
])('in a copy that is whole (%s), a search finds what the newest save has', async (whole, found) => {
  vi.resetModules()
  // For a whole copy, savedFiles returns nothing unless the project is the open one, so /house is
  // given as open too.
  pretendBrowser(
    {
      vaultViewOf: async () => ({ whole }),
      vaultHistoryPage: async () => ({ rows: [{ signature: `${whole}` }] }),
      vaultRevisionFileSizes: async () => ({
        ok: true,
        files: ['build/roof.txt', 'roof.png', 'a.txt'].map(path => ({ path })),
      }),
      vaultVersionDiff: async () => ({ ok: true, files: [] }),
      // Null means that the file is not on the disk: roof.png is then left out of a whole copy,
      // and marked isFar in the other.
      statFile: async (path: string) => (path.endsWith('.png') ? null : { size: 1 }),
    },
    { project: '/house' },
  )
  const { savedFiles } = await import('./search.ts')
  expect(await savedFiles('/house', 'roof')).toEqual(found)
})

test('saves are found in all projects, the newest first', async () => {
  vi.resetModules()
  const saves = { '/house': ['the roof', 2], '/boat': ['a roof for the cabin', 3], '/garden': ['beds', 1] } as const
  pretendBrowser({
    vaultProjectsState: async () => ({ projects: Object.keys(saves).map(path => ({ path })) }),
    vaultHistoryPage: async (root: keyof typeof saves) => {
      const [message, time] = saves[root]
      return { rows: [{ signature: root, message, date: new Date(time).toISOString() }] }
    },
    vaultViewOf: async () => ({ whole: true }),
    vaultTagCounts: async () => ({ ok: false }),
    quickSearchTimed: async () => ({ rows: [] }),
  })
  vi.stubGlobal('electronAPI', { platform: 'linux' })
  const { refreshProjects } = await import('./projects.ts')
  const { find, text } = await import('./search.ts')
  await refreshProjects()
  text.value = 'roof'
  // /boat has time 3 and comes before /house with 2; "beds" of /garden does not match.
  expect((await find('roof')).saves.map(({ root }) => root)).toEqual(['/boat', '/house'])
})
