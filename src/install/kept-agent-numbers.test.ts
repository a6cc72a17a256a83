/*
 * Runs notes through a real file in a temp data folder, then reads them back by session and
 * folder.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { presenceSessionOf } from './agent-names.ts'
import { keptAgentNumber, noteAgentNumbers, readKeptNumbers } from './kept-agent-numbers.ts'

afterEach(() => vi.unstubAllEnvs())

test('the last number that a board gave a session is kept, and the one of the project asked about comes first', () => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder('data'))
  const session = presenceSessionOf('codex', 's1')
  const [here, there] = ['a'.repeat(32), 'b'.repeat(32)]
  noteAgentNumbers(here, '/work/here', [{ session, number: 3 }])
  noteAgentNumbers(there, '/work/there', [
    { session, number: 8 },
    { session: 'short', number: 9 },
    { session, number: 0 },
  ])
  // `short` is not sixteen hex digits and 0 is not above zero, so neither leaves an entry.
  expect(Object.keys(readKeptNumbers().numbers)).toEqual([session])
  // The 8 was noted after the 3, but only entries whose root holds the folder compete.
  expect(keptAgentNumber('codex', 's1', '/work/here/src')).toBe(3)
  expect(keptAgentNumber('codex', 's2')).toBeNull()
  // One unfit entry makes the whole file count as empty.
  writeFileSync(join(process.env.VELLORAN_USER_DATA!, 'agent-numbers.json'), '{"v": 1, "numbers": [1]}')
  expect(readKeptNumbers()).toEqual({ v: 1, numbers: {} })
})
