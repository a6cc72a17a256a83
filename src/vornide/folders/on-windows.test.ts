/*
 * Runs the code for Windows on any computer by replacing the surroundings: the platform reads as
 * win32, and each program that is run "prints" whatever the test put in `out`. Drives, memory and
 * search times are thus checked by how printed text is read, while recent files use real files in
 * a temporary home. Surroundings and environment are put back after each test, since both are
 * shared by the whole process.
 */
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { benchAccessMethods } from '../bench-access.ts'
import { setSurroundings } from '../service/surroundings.ts'
import { listDrives } from './drives.ts'
import { recentFiles } from './recent-files.ts'
import { systemHealth } from './system-health.ts'

let out: string
/**
 * `out` is read when the call happens, so a test can set it after `beforeEach` has installed this
 * function.
 */
const run = vi.fn(async () => ({ status: 0, out, errors: '' }))

beforeEach(() => setSurroundings({ platform: 'win32', run }))
afterEach(() => {
  setSurroundings({})
  vi.unstubAllEnvs()
})

// Used is size less what remains: D has 100 - 40 = 60. E has size 0 and is dropped, a null label
// becomes empty, and a single drive comes as a bare object with a line end.
test.each([
  [
    '[{"DriveLetter":"D","FileSystemLabel":"Data","Size":100,"SizeRemaining":40},{"DriveLetter":"C","FileSystemLabel":null,"Size":50,"SizeRemaining":50},{"DriveLetter":"E","Size":0}]',
    [
      { letter: 'C:', label: '', total: 50, used: 0 },
      { letter: 'D:', label: 'Data', total: 100, used: 60 },
    ],
  ],
  [
    '{"DriveLetter":"C","FileSystemLabel":"","Size":50,"SizeRemaining":20}\r\n',
    [{ letter: 'C:', label: '', total: 50, used: 30 }],
  ],
  ['', []],
])('the drives of %s', async (said, drives) => {
  out = said
  expect(await listDrives()).toEqual(drives)
})

test('the documents opened last come first, with what they lead to', async () => {
  const home = tempFolder()
  vi.stubEnv('HOME', home)
  const recent = join(home, 'AppData/Roaming/Microsoft/Windows/Recent')
  mkdirSync(recent, { recursive: true })
  // The dot in this folder's name must not pass for an extension: `notes` inside it has none.
  mkdirSync(join(home, 'v1.2'))
  writeFileSync(join(home, 'v1.2', 'Plan.PDF'), 'x')
  writeFileSync(join(home, 'v1.2', 'notes'), 'x')
  const targets: Record<string, string> = { Plan: 'v1.2/Plan.PDF', notes: 'v1.2/notes', folder: 'v1.2' }
  for (const [at, name] of ['folder', 'notes', 'Plan', 'broken'].entries()) {
    writeFileSync(join(recent, `${name}.lnk`), '')
    // Times are set in seconds from 1 to 4 in the order of the list, so `broken` is the newest and
    // the expected order is the reverse.
    utimesSync(join(recent, `${name}.lnk`), at + 1, at + 1)
  }
  const shortcutTarget = (path: string) => {
    // Cuts off the folder with its separator and the four characters of `.lnk`.
    const name = path.slice(recent.length + 1, -4)
    if (name === 'broken') throw new Error('no shortcut')
    return join(home, targets[name]!)
  }
  const files = await recentFiles({ shortcutTarget })
  expect(files.map(({ name, targetPath, targetExt }) => [name, targetPath?.slice(home.length + 1), targetExt])).toEqual(
    [
      ['broken', undefined, undefined],
      ['Plan', 'v1.2/Plan.PDF', '.pdf'],
      ['notes', 'v1.2/notes', undefined],
      ['folder', undefined, undefined],
    ],
  )
})

test("the application's own memory is measured beside the answer, and told the next time", async () => {
  out = '321'
  // The first answer doesn't wait for the measurement it starts; the second call finds the 321 it
  // left.
  expect((await systemHealth()).electron.ramMB).not.toBe(321)
  expect((await systemHealth()).electron.ramMB).toBe(321)
  expect((await systemHealth()).service).toMatchObject({ state: 'not_ready', ramMB: 0, vramMB: 0 })
})

test('the times of searches are read from what the tool prints', async () => {
  const engine = join(tempFolder(), 'VelloranFiles.exe')
  writeFileSync(engine, '')
  vi.stubEnv('VELLORAN_VORNIDE_EXE', engine)
  out = 'Per-Query Wall  : median 1.25 ms'
  const none = { name: null, text: null }
  // All times are null although the output is already there, until `quarn.exe` lies beside the
  // engine.
  expect(await benchAccessMethods()).toEqual({ global: none, scoped: none })
  writeFileSync(join(engine, '..', 'quarn.exe'), '')
  const times = { name: 1.25, text: 1.25 }
  expect(await benchAccessMethods()).toEqual({ global: times, scoped: times })
})
