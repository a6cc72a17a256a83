import { chmodSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../test/support/temp-folder.ts'
import { loadProgram } from './load-program.ts'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

test('a program runs as it stands now, whatever is kept of an earlier start', () => {
  const folder = tempFolder()
  const file = join(folder, 'program.cjs')
  vi.stubEnv('VELLORAN_USER_DATA', folder)
  vi.stubEnv('SAID', '')
  const atEnd = vi.spyOn(process, 'once').mockReturnThis()
  /** Starts the program, and answers what it said and whether the platform had to compile it. */
  const start = () => {
    atEnd.mockClear()
    loadProgram(file)
    for (const [event, end] of atEnd.mock.calls) if (event === 'exit') end()
    return [process.env.SAID, atEnd.mock.calls.length > 0]
  }
  writeFileSync(file, 'process.env.SAID = "one"')
  expect([start(), start()]).toEqual([
    ['one', true],
    ['one', false],
  ])
  writeFileSync(file, 'process.env.SAID = "two"')
  expect([start(), start()]).toEqual([
    ['two', true],
    ['two', false],
  ])
  const compiled = join(folder, 'compiled')
  const kept = join(compiled, readdirSync(compiled)[0]!)
  writeFileSync(kept, readFileSync(kept).fill(7, 100, 200))
  expect([start(), start()]).toEqual([
    ['two', true],
    ['two', false],
  ])
  if (process.platform === 'win32') return
  // Others could have written there what would then run, or a link to what would then be removed.
  chmodSync(folder, 0o777)
  rmSync(kept)
  expect([start(), readdirSync(compiled)]).toEqual([['two', false], []])
})

test('a program has all of what the platform loads for it only once it is used', () => {
  const folder = tempFolder()
  const file = join(folder, 'program.cjs')
  vi.stubEnv('VELLORAN_USER_DATA', folder)
  vi.stubEnv('SAID', '')
  vi.spyOn(process, 'once').mockReturnThis()
  const parts = 'Object.getOwnPropertyNames(require("node:readline")).includes("createInterface")'
  writeFileSync(file, `process.env.SAID = typeof require("node:child_process").spawn + ${parts}`)
  loadProgram(file)
  expect(process.env.SAID).toBe('functiontrue')
})
