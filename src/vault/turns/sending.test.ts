import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { onWait } from './progress.ts'
import { sendingAlone } from './sending.ts'

test('whoever waits until saves have been sent hears why', async () => {
  const root = join(tempFolder('sending'), 'Boats')
  mkdirSync(join(root, '.quarn'), { recursive: true })
  const told: (string | undefined)[] = []
  const stop = onWait(what => told.push(what))
  const sending = sendingAlone(root, () => wait(1500, { sent: true }), 0)
  expect(await sendingAlone(root, async () => ({ sent: 'too early' }), 0)).toBeUndefined()
  expect(await sendingAlone(root, async () => ({ sent: 'next' }), 60_000)).toEqual({ sent: 'next' })
  expect(await sending).toEqual({ sent: true })
  stop()
  expect(told).toEqual(['saves of Boats are being sent: waiting until they are there', undefined])
})
