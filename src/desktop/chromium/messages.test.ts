/*
 * The page reads "dark" through its bridge, while the same channel asked with a plain `fetch` from
 * the page's own world gets a refusal.
 */
import { expect, test } from 'vitest'
import { testDesktop } from '../../../test/support/test-desktop.ts'

test("a page's own scripts can't ask at the address where its bridge asks", async () => {
  const { desktop, close } = await testDesktop({ test: 'src/desktop/bridge-for-tests.ts' })
  try {
    desktop.channels.guard(() => undefined)
    desktop.channels.hear('look', () => 'dark')
    desktop.serveApp(() => new Response('<title>Page</title>', { headers: { 'content-type': 'text/html' } }))
    const { page } = desktop.openWindow({
      bounds: { width: 800, height: 600 },
      look: 'main',
      shown: true,
      bridge: 'test',
    })
    await page.load('app://local/')
    expect(await page.run('eval', 'testAPI.look')).toBe('dark')
    // The question lacks only the member `key`, which `answerNow` compares before it calls what
    // hears the channel.
    const asked = `fetch('/desktop:ask', { method: 'POST', body: '{"channel":"look","values":[]}' })`
    expect(await page.run('eval', `${asked}.then(answer => answer.text())`)).toContain('only the bridge may ask')
  } finally {
    await close()
  }
})
