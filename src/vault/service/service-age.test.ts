/*
 * Checks what `serviceAge` answers for pairs of builds.
 */
import { expect, test } from 'vitest'
import { serviceAge } from './service-age.ts'

// The caller's `kelm` is null in each row: '1:2' differs from it, a missing one counts as equal.
test.each([
  [{ build: '1.4.0', kelm: null }, '1.4.1', 'older'],
  [{ build: '1.5.0', kelm: null }, '1.4.9', 'other'],
  [{ build: '1.4.0-beta', kelm: null }, '1.4.0', 'other'],
  [{ build: '1.4.0', kelm: '1:2' }, '1.4.0', 'other'],
  [{ build: '1.4.0' }, '1.4.0', null],
  [{}, '1.4.0', 'older'],
])('a service of %j is for a caller of %s: %s', (service, build, age) => {
  expect(serviceAge(service, { build, kelm: null })).toBe(age)
})
