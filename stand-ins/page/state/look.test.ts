/*
 * Runs `followZoom` against a pretended browser, from the stored zoom to what is written back.
 */
import { expect, test, vi } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test('everything is drawn as large as before an update, and that is kept whichever way it was chosen', async () => {
  const zoomSet = vi.fn(async () => {})
  const storeWrite = vi.fn(async () => {})
  let zoomed: (zoom: number) => void = () => {}
  pretendBrowser({
    zoomSet,
    storeWrite,
    storeRead: async () => '{"zoom":1.6}',
    updater: { justUpdated: async () => ({ from: '1', to: '2' }) },
    onZoomChange: (told: typeof zoomed) => (zoomed = told),
  })
  // Loaded only now: look.ts calls `matchMedia` while it loads, so the pretended browser must come
  // first.
  const { readOwnSettings } = await import('./own-settings.ts')
  const { followZoom } = await import('./look.ts')
  await readOwnSettings()
  await followZoom()
  expect(zoomSet).toHaveBeenCalledWith(1.6)
  // 1.6 equals the kept zoom and writes nothing; 1.7 differs, hence the single write.
  zoomed(1.6)
  zoomed(1.7)
  expect(storeWrite.mock.calls).toEqual([['settings', '{"zoom":1.7}']])
})
