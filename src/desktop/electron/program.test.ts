/*
 * Checks how Electron's program is found and started, with a small shell script standing in for
 * it, so that its words and exit code can be seen without a window.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { electronToRunIn, runInElectron } from './program.ts'

afterEach(() => vi.unstubAllEnvs())

/** A program that stands for Electron's own. */
function electronThat(does: string): NodeJS.ProcessEnv {
  const folder = tempFolder('electron')
  writeFileSync(join(folder, 'electron'), `#!/bin/sh\n${does}\n`)
  chmodSync(join(folder, 'electron'), 0o755)
  return { ELECTRON_OVERRIDE_DIST_PATH: folder }
}

test('it is used where it is there, unless a browser is wanted', () => {
  const env = electronThat('')
  expect(electronToRunIn(env)).toBe(join(env.ELECTRON_OVERRIDE_DIST_PATH!, 'electron'))
  expect(electronToRunIn({ ...env, VELLORAN_DESKTOP: 'chromium' })).toBeUndefined()
  expect(electronToRunIn({ ELECTRON_OVERRIDE_DIST_PATH: '/nowhere' })).toBeUndefined()
})

test.skipIf(process.platform === 'win32')('it gets the script and no word to run it as a script', async () => {
  // Would make Electron run as plain Node; the starter must take it out of the environment.
  vi.stubEnv('ELECTRON_RUN_AS_NODE', '1')
  const place = join(tempFolder('said'), 'words')
  const env = electronThat(`echo "$ELECTRON_RUN_AS_NODE $*" > ${place}`)
  expect(await runInElectron(electronToRunIn(env)!, '/main.js')).toBe(0)
  // The blank in front is what the removed variable leaves; `--no-sandbox` comes only for root,
  // and this process's own words may follow.
  expect(readFileSync(place, 'utf8')).toMatch(/^ (--no-sandbox )?\/main\.js/)
})

test.skipIf(process.platform === 'win32')('a machine on which it does not run goes on without it', async () => {
  const env = electronThat('echo cannot open a library >&2; exit 127')
  // Code 127 within five seconds counts as never begun.
  expect(await runInElectron(electronToRunIn(env)!, '/main.js')).toBeUndefined()
})
