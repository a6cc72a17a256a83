/*
 * Checks that a failing lookup of the user gives no name instead of an error.
 */
import { expect, test, vi } from 'vitest'
import { userName } from './user-name.ts'

vi.mock('node:os', () => ({
  userInfo() {
    throw new Error('uv_os_get_passwd returned ENOENT')
  },
}))

test('somebody whom the system does not list goes without a name', () => expect(userName()).toBeUndefined())
