import { expect, test } from 'vitest'
import { personAtWindow } from '../../../test/support/person-at-window.ts'
import { testDesktop } from '../../../test/support/test-desktop.ts'

test('a display that is plugged in later is known once somebody turns to a window', async () => {
  const { desktop, folder, close } = await testDesktop()
  const openWindow = () => desktop.openWindow({ bounds: { width: 300, height: 200 }, look: 'main', shown: true })
  const window = openWindow()
  const person = await personAtWindow(folder)
  await expect.poll(() => window.is.focused).toBe(true)
  await person.plugIn({ left: 1920, top: 0, width: 800, height: 600 })
  openWindow()
  await expect.poll(() => desktop.screen.primary().bounds, { timeout: 5000 }).toMatchObject({ width: 800, height: 600 })
  const large = desktop.openWindow({ bounds: { width: 1200, height: 860 }, look: 'main', shown: true })
  await large.page.load('data:text/html,<title>Large</title>It fits')
  expect(await (await person.window('Large')).run('outerWidth <= 800 && outerHeight <= 600')).toBe(true)
  person.leave()
  await close()
})
