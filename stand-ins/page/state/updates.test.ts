/*
 * Plays update events through a stubbed global and checks that a downloaded version outlasts the
 * events after it.
 */
import { expect, test, vi } from 'vitest'

test('a new version that is here waits for its restart, whatever later checks come to', async () => {
  let tell = (_: object) => {}
  vi.stubGlobal('velloranAPI', { updater: { onEvent: (hear: typeof tell) => void (tell = hear) } })
  const { hearVersions, said, waiting } = await import('./updates.ts')
  hearVersions()
  // Only 'downloaded' sets `waiting`; the two kinds after it overwrite just `said`.
  for (const kind of ['checking', 'downloaded', 'checking', 'error']) tell({ kind, payload: { version: '2.0.0' } })
  expect([waiting.value?.version, said.value]).toEqual(['2.0.0', 'error'])
})
