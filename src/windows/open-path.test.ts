/*
 * Checks how a path is read from the words of a start, and that a path which is not on disk is
 * never left waiting for the page.
 */
import { expect, test, vi } from 'vitest'
import { deliverOpenPath, openPathFromArgv, takeOpenPath } from './open-path.ts'

test.each([
  [['app', '--open-path=/a b/c.txt'], '/a b/c.txt'],
  [['--OPEN-PATH="C:"'], 'C:\\'],
  [['--open-path=C:'], 'C:\\'],
  [['--open-path=""'], null],
  [['--open', '/a'], null],
])('%j names %s', (words, path) => {
  expect(openPathFromArgv(words)).toBe(path)
})

// The name is too long for a file system, so the existence check answers false and nothing becomes
// pending.
test('a path that nothing can look at is noted, and not opened', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  await deliverOpenPath(`/${'a'.repeat(5000)}`)
  expect(warn).toHaveBeenCalledOnce()
  expect(takeOpenPath()).toBeNull()
})
