// What the layer promises, in a real browser. These tests know only the interface.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testDesktop } from '../../test/support/test-desktop.ts'
import type { Window } from './desktop.ts'

let open: Awaited<ReturnType<typeof testDesktop>>
let window: Window
beforeAll(async () => {
  open = await testDesktop({ test: 'src/desktop/bridge-for-tests.ts' })
  const { channels, serveApp, openWindow } = open.desktop
  channels.guard(() => undefined)
  channels.answer('echo', (_caller, ...values) => values)
  channels.hear('look', () => ({ theme: 'dark' }))
  serveApp(
    () => new Response('<script>early = testAPI.look.theme</script>', { headers: { 'content-type': 'text/html' } }),
  )
  window = openWindow({ bounds: { width: 1200, height: 860 }, look: 'main', shown: true, bridge: 'test' })
  await window.page.load('app://local/app/')
})
afterAll(() => open.close())

const inPage = (expression: string) => window.page.run('eval', expression)

test('a page calls the main process and is told of events', async () => {
  expect(await inPage('testAPI.echo(1, { a: [2] })')).toEqual([1, { a: [2] }])
  expect(await inPage('early')).toBe('dark')
  const heard = inPage('new Promise(heard => testAPI.onEvent((...values) => heard(values)))')
  await inPage('0')
  window.page.push('event', 'id', true)
  expect(await heard).toEqual(['id', true])
})
