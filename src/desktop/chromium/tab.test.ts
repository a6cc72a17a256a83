/*
 * Gives a `Tab` a session that never answers and a browser that reports no work, so only idle
 * waiting can make the page count as stuck.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { Tab } from './tab.ts'

test('a page that does nothing while its window is minimised hangs only once it should be seen', async () => {
  const told: boolean[] = []
  let isAway = true
  const session = { on() {}, send: () => new Promise(() => {}) }
  const browser = { watchWork: async () => async () => 0 }
  const settings = { browser, keys: [], rules: { stuck: (yes: boolean) => told.push(yes) }, isAway: () => isAway }
  void new Tab({ id: 'page', session } as never, settings as never).answers(1)
  // Far longer than the six waits of 1 ms, so only `isAway` holds the news back.
  await wait(100)
  expect(told).toEqual([])
  isAway = false
  await expect.poll(() => told).toEqual([true])
})
