import { expect, test } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { KELM } from './support/engine.ts'
import { killLoop } from './support/kill-loop.ts'
import { tempFolder } from './support/temp-folder.ts'

// The long form, with 200 kills and more, is `npm run bench -- kelm-kills`.
test('killed at any moment, the engine loses no save and damages no file', async () => {
  const cloud = await startCloud()
  const { credential } = cloud.account('Ann')
  const counts = await killLoop({ folder: tempFolder('kills'), program: KELM, env: cloud.env, credential, kills: 8 })
  expect(Object.values(counts).reduce((sum, { killed }) => sum + killed, 0)).toBeGreaterThanOrEqual(8)
})
