/*
 * Has macOS give null for a picture, and checks that the refusal names the setting to change.
 */
import { expect, test, vi } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test("whoever gets no picture of a Mac's screen learns what to allow", async () => {
  pretendBrowser({ captureFullScreenForColors: async () => null })
  const done = async () => false
  const frame = {
    platform: 'darwin',
    isMaximized: done,
    minimize: done,
    maximize: done,
    onMaximizedChanged: () => done,
  }
  vi.stubGlobal('electronAPI', frame)
  const { takePicture } = await import('./screen-picture.ts')
  // With "part", a null after more than a second would count as given up, and bring no error.
  await takePicture('whole')
  expect(takePicture.refused.value?.error).toContain('System Settings, Privacy and Security, Screen Recording')
})
