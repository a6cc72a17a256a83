/*
 * Checks path keys and the containment built on them, with the platform passed in so that each
 * system's rules run anywhere.
 */
import { expect, test } from 'vitest'
import { isInFolder, pathKey } from './path-key.ts'

test.each([
  ['linux', '/Work/./plans/../Plans/', '/Work/Plans'],
  ['darwin', '/Work/Plans/', '/work/plans'],
  ['win32', 'C:\\Work\\.\\Plans\\', 'c:\\work\\plans'],
  ['win32', 'C:/Work/Plans', 'c:\\work\\plans'],
] as const)('on %s the key of %s is %s', (platform, path, key) => {
  expect(pathKey(path, platform)).toBe(key)
})

test('a folder holds itself and what lies below it, not its namesakes', () => {
  expect(['/a', '/a/b', '/ab', '/'].map(path => isInFolder(path, '/a', 'linux'))).toEqual([true, true, false, false])
  // The root's key already ends in a separator; adding another would give `//`, which `/a` does
  // not start with.
  expect(isInFolder('/a', '/', 'linux')).toBe(true)
})
