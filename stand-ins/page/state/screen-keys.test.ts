/*
 * Plays a start of the page with stored keys, and checks that Velloran is told them laid over the
 * usual ones.
 */
import { expect, test, vi } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test("the person's keys are told at each start, since Velloran forgets them with an update", async () => {
  const setSettings = vi.fn(async () => {})
  const keys = { snip: ['F9'], screenshot: null }
  pretendBrowser({
    setSettings,
    storeRead: async () => JSON.stringify({ keys }),
    onShortcutStatus: () => {},
    getShortcutStatus: async () => ({ snip: true }),
  })
  // mayHaveKeys is worked out while screen-keys.ts loads; without Electron in it, settleScreenKeys
  // returns at once.
  vi.stubGlobal('navigator', { userAgent: 'Electron' })
  const { readOwnSettings } = await import('./own-settings.ts')
  const { settleScreenKeys } = await import('./screen-keys.ts')
  await readOwnSettings()
  await settleScreenKeys()
  // colors was not stored and falls back to the usual keys, while the null of screenshot overrides
  // them.
  expect(setSettings).toHaveBeenCalledWith({ captureShortcuts: { ...keys, colors: ['Ctrl', 'Shift', '9'] } })
})
