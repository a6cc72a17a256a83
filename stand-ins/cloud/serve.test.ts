/*
 * Checks that a cloud started in an emptied folder gets the origin of the one closed there before,
 * but another origin while that one is still being served.
 */
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { serveCloud } from './serve.ts'

test('a cloud that begins anew in its folder is where the copies of the last one look, unless somebody else is', async () => {
  const data = tempFolder('cloud')
  const anew = () => {
    rmSync(data, { recursive: true, force: true })
    return serveCloud(data, {})
  }
  const first = await anew()
  await first.close()
  const second = await anew()
  expect(second.origin).toBe(first.origin)
  const third = await anew()
  expect(third.origin).not.toBe(first.origin)
  await second.close()
  await third.close()
})
