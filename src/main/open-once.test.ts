/*
 * Checks which lines `readEnvFile` takes and which values it leaves alone.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { readEnvFile } from './open-once.ts'

test('an environment file fills what the environment leaves open', () => {
  const file = join(tempFolder('env'), '.env.local')
  writeFileSync(file, '# a note\n A = "quoted = so" \r\nB=file\nC=file\nno sign\n=x\n')
  // `||=` keeps '0', which is a non-empty string, but fills the empty C.
  const env: NodeJS.ProcessEnv = { B: '0', C: '' }
  readEnvFile(file, env)
  // A path below a file can't be read, and sets nothing.
  readEnvFile(join(file, 'missing'), env)
  expect(env).toEqual({ A: '"quoted = so"', B: '0', C: 'file' })
})
