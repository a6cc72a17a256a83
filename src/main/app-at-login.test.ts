/*
 * A stub desktop records each call, so a checkout must leave the list empty; the expected `true`
 * is the `autoStart` setting.
 */
import { expect, test } from 'vitest'
import { setLoginItem } from './app-at-login.ts'

test.each([
  [true, [[true, ['--hidden']]]],
  [false, []],
])('an installed application (%s) opens hidden at login, a checkout never', (isPackaged, expected) => {
  const done: unknown[] = []
  setLoginItem({
    install: { isPackaged },
    desktop: { setLoginItem: (...words: unknown[]) => done.push(words) },
  } as never)
  expect(done).toEqual(expected)
})
