import { expect, test } from 'vitest'
import { callsOfPages } from './calls.ts'
import type { Page } from './desktop.ts'

test('the channels answer nobody until they have their guard, and keep that one', async () => {
  const { channels, answer } = callsOfPages(() => {})
  channels.answer('name', () => 'Ann')
  const ask = () => answer({ main: true, page: {} as Page }, 'name', [])
  expect(await ask()).toEqual({ error: 'nobody guards the channels yet' })
  channels.guard(() => 'not you')
  expect(() => channels.guard(() => undefined)).toThrow('the channels have their guard')
  expect(await ask()).toEqual({ error: 'not you' })
})
