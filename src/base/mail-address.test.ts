import { expect, test, vi } from 'vitest'
import { addressHere, isMailAddress } from './mail-address.ts'
import { userName } from './user-name.ts'

vi.mock('node:os', () => ({
  userInfo() {
    throw new Error('uv_os_get_passwd returned ENOENT')
  },
}))

test('somebody whom the system does not list goes without a name', () => expect(userName()).toBeUndefined())

test('whoever has blanks in their name on Windows still has an address that can be invited', () => {
  expect(addressHere('Ann van Dyk')).toBe('Ann.van.Dyk@localhost')
  expect(isMailAddress(addressHere())).toBe(true)
})
