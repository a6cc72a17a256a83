/*
 * Tries `senderRefusal` on made-up callers: the application's page may call any channel, the
 * connector's page only its window buttons, and everybody else is refused with a reason. Each case
 * checks both the answer and the warning, so the silenced `console.warn` has to be cleared between
 * cases.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Page } from '../desktop/desktop.ts'
import { senderRefusal } from './who-may-call.ts'

const page = {} as Page
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
afterEach(() => warn.mockClear())

test.each([
  ['app://local/app/', true, 'vault:save-now', undefined],
  ['app://local/app/', false, 'vault:save-now', 'refused: a frame inside the page may not call the app'],
  [undefined, true, 'vault:save-now', 'refused: the frame that asked is gone'],
  ['data:text/html,connecting', true, 'boot-look:get', 'refused: that page may not call the app'],
  ['https://local/app/', true, 'zoom:get', 'refused: https://local may not call the app'],
  ['app://local:81/', true, 'zoom:get', 'refused: app://local:81 may not call the app'],
  ['http://127.0.0.1:9147/', true, 'connector:win-close', undefined],
  [
    'http://127.0.0.1:9147/',
    true,
    'vault:save-now',
    "refused: http://127.0.0.1:9147 may call only its own window's buttons",
  ],
  ['https://127.0.0.1:9147/', true, 'connector:win-close', 'refused: https://127.0.0.1:9147 may not call the app'],
])('a call from %s (main frame: %s) of %s: %s', (address, main, channel, refusal) => {
  // The key `address` is left out, not set to undefined, when the frame is gone.
  expect(senderRefusal('app://local')({ ...(address && { address }), main, page }, channel)).toBe(refusal)
  expect(warn.mock.calls).toEqual(refusal ? [[`[ipc] ${channel}: ${refusal}`]] : [])
})
