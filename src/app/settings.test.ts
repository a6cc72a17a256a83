/*
 * Runs the settings through real files in a temporary data folder, with a toy key store in place
 * of the system's. What is changed through the page's handlers is read back from `appSettings` and
 * from the disk. The settings live in module state, so a next start is played by `resetForTests`
 * followed by `loadSettings`. Alarms are caught from `console.error`, and the handlers' effects
 * outside the file are gathered in a list.
 */
import { mkdirSync, readdirSync, readFileSync, rmdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { KeyStore } from '../desktop/desktop.ts'
import { setLoginItem, settingsHandlers } from '../handlers/settings.ts'
import { resetForTests as forgetPaths } from '../install/base-data-folder.ts'
import { appSettings, defaultBlobCapBytes, loadSettings, resetForTests } from './settings.ts'
import { clampZoom, zoomChanged } from './zoom.ts'

let data: string
const alarms: string[] = []
// The environment is set before the paths are forgotten, so that they are worked out anew from
// this test's folder. `alarms` is emptied in place because the spy pushes into that same array.
beforeEach(() => {
  vi.stubEnv('XDG_DATA_HOME', tempFolder('settings'))
  data = join(process.env.XDG_DATA_HOME!, 'velloran')
  mkdirSync(data)
  forgetPaths()
  resetForTests()
  alarms.length = 0
  vi.spyOn(console, 'error').mockImplementation(line => void alarms.push(line))
})

/** Turns each byte round; another key does not open what it locked. */
function keys(key = 1, isThere = true): KeyStore {
  return {
    available: () => isThere,
    // The first byte is the key's number. With key 1 it is neither `{` nor `[`, which is how
    // `textOf` tells locked bytes from plain JSON. Turned ASCII bytes lie above 127, so no
    // setting's name stays readable.
    lock: text => Uint8Array.from([key, ...Buffer.from(text).map(byte => byte ^ 255)]),
    unlock(bytes) {
      if (bytes[0] !== key) throw new Error('another key')
      return Buffer.from(bytes.slice(1).map(byte => byte ^ 255)).toString()
    },
  }
}

/**
 * `done` keeps the order of the outside effects, and `page` is handed back so that a test can see
 * the zoom set on it.
 */
function handlers() {
  const done: unknown[] = []
  const page = { zoom: 1 }
  const all = settingsHandlers({
    setLoginItem: () => void done.push('login'),
    mainPage: () => page,
    renewLauncherShortcuts: () => void done.push('shortcuts'),
  })
  return { ...all, done, page }
}

test('changed settings are locked by the key store, act at once, and are there at the next start', () => {
  loadSettings(keys())
  const { setSettings, done } = handlers()
  setSettings({ autoStart: false, captureShortcuts: { snip: ['Ctrl', 'P'] }, unknown: 1 })
  expect(done).toEqual(['login', 'shortcuts'])
  const file = join(data, 'settings.json')
  expect(readFileSync(file, 'utf8')).not.toContain('autoStart')
  const { ino, mode } = statSync(file)
  expect(mode & 0o77, 'nobody else reads it').toBe(0)
  // `autoStart` is already false and an undefined value is dropped, so nothing differs and nothing
  // is written: the file keeps its inode and no effect runs again.
  setSettings({ autoStart: false, zoomFactor: undefined })
  expect([done.length, statSync(file).ino]).toEqual([2, ino])
  resetForTests()
  loadSettings(keys())
  expect(appSettings()).toMatchObject({ autoStart: false, captureShortcuts: { snip: ['Ctrl', 'P'] }, zoomFactor: 1.2 })
  // Loading takes over just the keys that the defaults have.
  expect(appSettings()).not.toHaveProperty('unknown')
  expect(() => setSettings(undefined)).toThrow('did not arrive')
})

test('a change that could not be written is made when the person tries again', () => {
  loadSettings(keys())
  const { setSettings, done } = handlers()
  // A folder at the temporary file's path makes the write fail. `changeSettings` takes the new
  // settings over after writing, so the second try still finds a difference; `login` is noted
  // once, for the try that succeeded.
  const inTheWay = join(data, 'settings.json.tmp')
  mkdirSync(inTheWay)
  expect(() => setSettings({ autoStart: false })).toThrow()
  rmdirSync(inTheWay)
  setSettings({ autoStart: false })
  resetForTests()
  loadSettings(keys())
  expect([done, appSettings().autoStart]).toEqual([['login'], false])
})

test('a value of another kind is refused, and passed over in a file', () => {
  // Each value misses its default's kind: a text for a boolean, a list for a record, null for a
  // number, a number for a text. Loading judges key by key, so `zoomFactor` 1.5 beside them
  // survives.
  const wrong = { autoStart: 'no', captureShortcuts: ['Ctrl'], captureDbCapBytes: null, captureCapPolicy: 1 }
  writeFileSync(join(data, 'settings.json'), JSON.stringify({ ...wrong, zoomFactor: 1.5 }))
  loadSettings(keys())
  const before = appSettings()
  expect(before).toMatchObject({ autoStart: true, captureShortcuts: {}, captureCapPolicy: 'warn', zoomFactor: 1.5 })
  const { setSettings, done } = handlers()
  for (const [key, value] of Object.entries(wrong)) {
    // The valid `hasRecoveryPassphrase` goes down with the wrong value, since all kinds are
    // checked before anything is taken over.
    expect(() => setSettings({ hasRecoveryPassphrase: true, [key]: value })).toThrow(`not saved: ${key} can't be`)
  }
  expect([appSettings(), done]).toEqual([before, []])
})

// ` {}` begins with a space, byte 32, so it counts as locked although it would parse as JSON; key
// 1 then refuses it.
test.each([
  ['', keys(), 'it is empty'],
  ['{"a":', keys(), 'it is not JSON'],
  [' {}', keys(1, false), "it is encrypted and this system's key store is not available"],
  [' {}', keys(), "this system's key does not open it (another key)"],
  [undefined, keys(), 'it could not be read'],
])('settings that read %j are kept aside: %#', (text, store, why) => {
  // A folder in the file's place fails to be read with something other than `ENOENT`, which alone
  // means that there are no settings yet.
  if (text === undefined) mkdirSync(join(data, 'settings.json'))
  else writeFileSync(join(data, 'settings.json'), text)
  loadSettings(store)
  expect(appSettings().autoStart).toBe(true)
  // The renamed entry is the only one: loading writes no new file.
  const [kept] = readdirSync(data)
  expect(kept).toMatch(/^settings\.json\.unreadable-\d+$/)
  expect(alarms[0]).toContain(why)
})

// `[` marks plain text, so no key store is needed. The list is valid JSON and is not set aside,
// but has none of the settings' keys.
test('settings that are a list are the usual ones, and the file stays', () => {
  writeFileSync(join(data, 'settings.json'), '[1]')
  loadSettings(keys(1, false))
  expect([appSettings().zoomFactor, readdirSync(data)]).toEqual([1.2, ['settings.json']])
})

test('the page has one store of its own', () => {
  loadSettings(keys())
  const { storeRead, storeWrite } = handlers()
  expect(storeRead('settings')).toBe(null)
  storeWrite('settings', '{"theme":"dark"}')
  expect(storeRead('settings')).toBe('{"theme":"dark"}')
  expect(() => storeRead('../projects')).toThrow('Unknown store: ../projects')
  // The missing text is refused before the write, so the earlier one stays.
  expect(() => storeWrite('settings', undefined)).toThrow('did not arrive')
  expect(storeRead('settings')).toBe('{"theme":"dark"}')
})

// A text is no number even when it reads like one: `'1.5'` gives the usual 1.2, as NaN does.
test.each([
  [3, 2],
  [0.333, 0.5],
  [1.234, 1.23],
  ['1.5', 1.2],
  [Number.NaN, 1.2],
])('a zoom of %s is %d', (given, factor) => expect(clampZoom(given)).toBe(factor))

test('a page drawn larger is told so, and stays so', () => {
  const told: number[] = []
  zoomChanged.on(factor => void told.push(factor))
  const { zoomSet, zoomGet, page } = handlers()
  expect([zoomSet(3), zoomGet(), page.zoom, appSettings().zoomFactor, told]).toEqual([2, 2, 2, 2, [2]])
})

test('captures may fill a tenth of the free space, within limits', () => {
  // A volume that can't be asked gives the upper limit. The free space of `/` depends on the
  // machine, so just the lower limit is checked there.
  expect(defaultBlobCapBytes('/no/such/volume')).toBe(20 * 1024 ** 3)
  expect(defaultBlobCapBytes('/')).toBeGreaterThanOrEqual(1024 ** 3)
})

test.each([
  [true, [[true, ['--hidden']]]],
  [false, []],
])('an installed application (%s) opens hidden at login, a checkout never', (isPackaged, expected) => {
  // Each call is kept as its list of arguments; an empty `done` means that the login item was not
  // touched at all.
  const done: unknown[] = []
  setLoginItem({ setLoginItem: (...words) => void done.push(words) }, isPackaged)
  expect(done).toEqual(expected)
})
