/*
 * Pins down how settings from the environment are read: engine defaults, the idle time of a
 * daemon, which process keeps engines, and the name of the pipe between them. Each function takes
 * its input as an argument, so process.env stays untouched.
 */
import { expect, test } from 'vitest'
import { switchesFrom } from './environment-switches.ts'
import { setEngineDefaults } from './invocation.ts'
import { idleFrom } from './residents/engine-daemon.ts'
import { pipeKeyFrom } from './residents/pipe-address.ts'

test('the engine gets its defaults unless the environment names others', () => {
  // An empty value counts as unset and gets 512, while the 8 stays; the object passed in is itself
  // changed.
  const env = { KELM_MAX_CONNECTIONS: '8', KELM_UNCHECKED_MAX: '' }
  setEngineDefaults(env)
  expect(env).toEqual({ KELM_MAX_CONNECTIONS: '8', KELM_UNCHECKED_MAX: '512' })
})

// Times are held between 30,000 and 3,600,000 ms; missing or unreadable text gives 300,000.
test.each([
  [undefined, 300_000],
  ['1000', 30_000],
  ['9999999', 3_600_000],
  ['abc', 300_000],
  ['60000', 60_000],
])('a daemon told to rest after %s ms leaves after %i', (text, ms) => {
  expect(idleFrom(text)).toBe(ms)
})

test.each([
  [{}, true, { residents: true, pipeClient: false, servesPipe: true }],
  [{}, false, { residents: false, pipeClient: true, servesPipe: false }],
  [{ VELLORAN_KELM_RESIDENT: '0' }, true, { residents: false, pipeClient: true, servesPipe: false }],
  [
    { VELLORAN_KELM_RESIDENT: '1', VELLORAN_KELM_PIPE: '0' },
    false,
    { residents: true, pipeClient: false, servesPipe: false },
  ],
  [{ VELLORAN_KELM_PIPE: '0' }, false, { residents: false, pipeClient: false, servesPipe: false }],
])('%j in the desktop runtime (%s) decides where engines stay', (env, desktop, roles) => {
  expect(switchesFrom(env, desktop)).toMatchObject(roles)
})

test('engines that would behave apart are reached over different pipes', () => {
  const key = pipeKeyFrom({ HOME: '/home/a', KELM_UNCHECKED_MAX: '512', EDITOR: 'vi' })
  // Neither EDITOR nor an empty KELM_ variable changes the key.
  expect(pipeKeyFrom({ HOME: '/home/a', KELM_UNCHECKED_MAX: '512', KELM_EMPTY: '' })).toBe(key)
  expect(pipeKeyFrom({ HOME: '/home/a', KELM_UNCHECKED_MAX: '0' })).not.toBe(key)
  expect(pipeKeyFrom({ HOME: '/home/b', KELM_UNCHECKED_MAX: '512' })).not.toBe(key)
  // In a given name the slash and the space become underscores.
  expect(pipeKeyFrom({ VELLORAN_KELM_PIPE_NAME: '../a b' })).toBe('.._a_b')
})
