import { expect, test, vi } from 'vitest'
import { endTogether } from './end-together.ts'

test.each([
  ['linux', ['SIGINT']],
  ['darwin', ['SIGINT']],
  ['win32', []],
] as const)('on %s a child is passed %j of a Ctrl+C, which this process outlives', (platform, passed) => {
  const kill = vi.fn()
  const heard = vi.fn()
  const leaveOff = endTogether({ kill }, heard, platform)
  process.emit('SIGINT', 'SIGINT')
  leaveOff()
  expect(kill.mock.calls.flat()).toEqual(passed)
  expect(heard).toHaveBeenCalledOnce()
})
