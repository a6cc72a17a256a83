import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { HOUSE } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { childRun } from './child-run.ts'
import { kelmBinaryPath } from './find-kelm.ts'

const system = process.platform
afterEach(() => void Object.defineProperty(process, 'platform', { value: system }))

test.each(['linux', 'win32'])('on %s a checkout runs its own engine', async platform => {
  Object.defineProperty(process, 'platform', { value: platform })
  const bin = kelmBinaryPath()
  expect(bin).toBe(join(HOUSE, 'bin', 'kelm'))
  const run = await childRun({ bin: bin!, args: ['--offline', 'status'], env: process.env }, tempFolder(), 20_000)
  expect(run).toEqual({ ok: false, out: expect.stringContaining('there is no repository') })
})
