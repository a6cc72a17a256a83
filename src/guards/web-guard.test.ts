/*
 * Tries the rules of the web guard on plain values, without a browser: how an origin is read,
 * where window and frames may go, which permissions a page gets, which paths lie in a folder and
 * which calls are refused. The first rules build on `originOf`, so its cases come first. The last
 * test also watches `console.warn`, which is silenced for the whole run and cleared after each
 * test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Page } from '../desktop/desktop.ts'
import { frameMayGo, insideDir, originOf, permitted, senderRefusal, windowMayGo } from './web-guard.ts'

const APP = 'app://local'

test.each([
  ['http://127.0.0.1:9147/?name=velloran', 'http://127.0.0.1:9147'],
  ['APP://Local/app/', APP],
  ['data:text/html,hello', ''],
  ['file:///etc/passwd', ''],
  ['no address', ''],
])('the origin of %s is "%s"', (address, origin) => expect(originOf(address)).toBe(origin))

test.each([
  ['app://local/app/projects', true, true],
  ['https://elsewhere.example/', false, true],
  ['about:srcdoc', false, true],
  ['http://127.0.0.1:8000/', false, false],
  ['app://other/', false, false],
  ['data:text/html,hello', false, false],
  ['nowhere', false, false],
])('to %s the window may go: %s, a frame: %s', (address, windowMay, frameMay) => {
  expect([windowMayGo(address, APP), frameMayGo(address, APP)]).toEqual([windowMay, frameMay])
  // With no application origin nothing may pass. Without that check 'nowhere' would, since its own
  // origin is empty too.
  expect(windowMayGo(address, '')).toBe(false)
})

// The empty media list needs its own case: `every` is true of an empty list, so only the check of
// its length refuses it.
test.each([
  ['media', ['video'], APP, true],
  ['media', ['video', 'audio'], APP, false],
  ['media', [], APP, false],
  ['clipboard-sanitized-write', [], APP, true],
  ['notifications', [], APP, false],
  ['fullscreen', [], 'https://player.vimeo.com/video/1', true],
  ['clipboard-sanitized-write', [], 'https://player.vimeo.com/video/1', false],
  ['fullscreen', [], 'https://elsewhere.example/', false],
  ['fullscreen', [], '', false],
])('%s %j for %s: %s', (permission, media, address, given) => {
  expect(permitted(permission, address, APP, media)).toBe(given)
})

// '..notes' is a name that merely begins with two dots and stays inside, while
// 'c:\\UI\\..\\secret' steps out to 'c:\\secret'.
test.each([
  ['/ui', '/ui/app/index.html', 'linux', true],
  ['/ui', '/ui', 'linux', true],
  ['/ui', '/ui/..notes', 'linux', true],
  ['/ui', '/ui-other/index.html', 'linux', false],
  ['/ui', '/UI/index.html', 'linux', false],
  ['/ui', '/UI/index.html', 'darwin', true],
  ['C:\\ui', 'c:\\UI\\..\\secret', 'win32', false],
  ['C:\\ui', 'D:\\ui\\a', 'win32', false],
] as const)('%s holds %s on %s: %s', (folder, path, platform, holds) => {
  expect(insideDir(folder, path, platform)).toBe(holds)
})

/**
 * An empty object will do, as the judgement reads only `address` and `main`.
 */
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
  // Spreading undefined adds nothing, so for a frame that is gone the caller has no `address` key
  // at all.
  expect(senderRefusal('app://local')({ ...(address && { address }), main, page }, channel)).toBe(refusal)
  // A refusal is logged exactly once, and an allowed call leaves no line.
  expect(warn.mock.calls).toEqual(refusal ? [[`[ipc] ${channel}: ${refusal}`]] : [])
})
