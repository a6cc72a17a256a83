/*
 * Checks which engine binary is chosen: the checkout's own on either platform, and never one in a
 * folder open to everybody's writing. The first test also starts the engine it found, the second
 * asks a compiled program in a process of its own.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { compileModule, runModule } from '../../../test/support/module-process.ts'
import { HOUSE } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { childRun } from './child-run.ts'
import { kelmBinaryPath } from './find-kelm.ts'

const system = process.platform
// The platform is overwritten for the whole process, so it must be put back after each test.
afterEach(() => void Object.defineProperty(process, 'platform', { value: system }))

test.each(['linux', 'win32'])('on %s a checkout runs its own engine', async platform => {
  Object.defineProperty(process, 'platform', { value: platform })
  const bin = kelmBinaryPath()
  expect(bin).toBe(join(HOUSE, 'bin', 'kelm'))
  const run = await childRun(
    tempFolder(),
    { bin: bin!, args: ['--offline', 'status'], env: process.env },
    { ceilingMs: 20_000, whole: true },
  )
  // A refusal is the proof wanted here: the engine started, looked in the empty folder and
  // answered in its own words.
  expect(run).toEqual({ ok: false, out: expect.stringContaining('there is no repository') })
})

test('no engine is run from a folder that others may write to', async () => {
  const program = compileModule(
    `import { kelmBinaryPath } from './src/vault/engine/find-kelm.ts'; console.log(kelmBinaryPath())`,
  )
  // The place is reckoned from the compiled program's folder, since the search there starts from
  // the running module.
  const place = join(
    dirname(program),
    '../../node_modules/@velloranfiles',
    `cli-${process.platform}-${process.arch}`,
    'kelm',
  )
  mkdirSync(place, { recursive: true })
  // An empty file will do, as the path is only printed and the file never run.
  writeFileSync(join(place, 'kelm'), '')
  const found = async () => (await runModule(program, [], { VELLORAN_KELM_DIR: '' })).trim()
  expect(await found()).toBe(join(place, 'kelm'))
  // Only the folder's mode changes between the two lookups, so that alone must turn the engine
  // down.
  chmodSync(place, 0o777)
  expect(await found()).not.toBe(join(place, 'kelm'))
})
