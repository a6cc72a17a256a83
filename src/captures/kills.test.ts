/*
 * Has captureKills run a compiled program that stores captures, and passes only when the number it
 * gives back is above zero, so an empty run fails too.
 */
import { expect, test } from 'vitest'
import { captureKills } from '../../test/support/capture-kills.ts'
import { compileModule } from '../../test/support/module-process.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'

// The long form is `npm run bench -- captures`.
test('killed at any moment, the library has all that it said was done', async () => {
  const program = compileModule(`import './test/support/storing-captures.ts'`)
  expect(await captureKills(program, tempFolder('kills'), 12)).toBeGreaterThan(0)
})
