import { expect, test, vi } from 'vitest'

test('versions that could not be merged are not said to be together in the file', async () => {
  vi.stubGlobal('location', { hash: '' })
  vi.stubGlobal('history', { replaceState() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
  vi.stubGlobal('velloranAPI', { vaultThree: async () => ({ ok: true, merged: false }) })
  const { merged, putTogether } = await import('./clash.ts')
  await putTogether('notes.txt')
  expect(merged.value).toBeUndefined()
  expect(putTogether.refused.value?.error).toContain('keep one, or both')
})
