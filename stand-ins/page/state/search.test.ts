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
  pretendBrowser(
    {
      vaultViewOf: async () => ({ whole }),
      vaultHistoryPage: async () => ({ rows: [{ signature: `${whole}` }] }),
      vaultRevisionFileSizes: async () => ({
        ok: true,
        files: ['build/roof.txt', 'roof.png', 'a.txt'].map(path => ({ path })),
      }),
      vaultVersionDiff: async () => ({ ok: true, files: [] }),
      statFile: async (path: string) => (path.endsWith('.png') ? null : { size: 1 }),
    },
    { project: '/house' },
  )
  const { savedFiles } = await import('./search.ts')
  expect(await savedFiles('/house', 'roof')).toEqual(found)
})
