import { expect, test } from 'vitest'
import { atMost } from './pause.ts'

test('no more steps are under way than allowed, and one that fails makes room for the next', async () => {
  const few = atMost(2)
  let running = 0
  let most = 0
  const step = (fails: boolean) => async () => {
    most = Math.max(most, ++running)
    await new Promise(done => setTimeout(done, 1))
    running--
    if (fails) throw new Error('no')
    return 'done'
  }
  const answers = await Promise.allSettled([true, false, true, false, false].map(fails => few(step(fails))))
  expect(answers.map(answer => answer.status)).toEqual(['rejected', 'fulfilled', 'rejected', 'fulfilled', 'fulfilled'])
  expect(most).toBe(2)
  expect(await few(step(false))).toBe('done')
})
