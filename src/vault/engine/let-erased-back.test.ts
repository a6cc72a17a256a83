import { expect, test } from 'vitest'
import { bringBackEnv, bringingBack } from './let-erased-back.ts'

test('a push asked for twice at once still brings back what the first one named', async () => {
  let end = () => {}
  const first = bringingBack('/plans', ['a b.txt'], () => new Promise<void>(resolve => (end = resolve)))
  await bringingBack('/plans', ['c.txt'], async () => {})
  expect(bringBackEnv('/plans')).toEqual({ KELM_BRING_BACK: 'a%20b.txt' })
  end()
  await first
  expect(bringBackEnv('/plans')).toEqual({})
})
