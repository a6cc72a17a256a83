import { expect, test } from 'vitest'
import { runtimeOf, waitForCycleSlot } from './runtime.ts'

test('of two operations that ask at once for the same project one has it first', async () => {
  const take = async () => {
    const given = await waitForCycleSlot('/project', 0)
    if (given) runtimeOf('/project').busy = true
    return given
  }
  expect(await Promise.all([take(), take()])).toEqual([true, false])
})
