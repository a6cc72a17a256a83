/*
 * Follows a `ChromiumPage` through three moves with made-up tabs that record each address they are
 * told to load.
 */
import { setImmediate as soon } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { ChromiumPage } from './page.ts'
import type { Tab } from './tab.ts'

test('a page that is moved twice at once comes up once', async () => {
  const loads: string[] = []
  const opening = async () => {
    const tab = {
      isUp: true,
      address: 'app://local/here',
      load: async (address: string) => void loads.push(address),
      answers: () => new Promise(() => {}),
      leave: async () => {},
    }
    return tab as unknown as Tab
  }
  const page = new ChromiumPage(1000, () => {})
  page.moveTo(opening())
  await page.session()
  page.moveTo(opening())
  // This move overtakes the one before it, whose tab is left without loading. The very first had
  // no address to restore.
  page.moveTo(opening())
  await page.session()
  await soon()
  expect(loads).toEqual(['app://local/here'])
})
