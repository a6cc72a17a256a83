/*
 * Tries `consoleToPage` on the developer tools of a real window. The order matters: the page
 * loads, its tools open, the console is set to the bridge's world, and only then is the function
 * asked to bring it back to the page. All of it runs on one desktop, which is closed after the
 * tests.
 */
import { afterAll, expect, test } from 'vitest'
import { personAtWindow } from '../../../test/support/person-at-window.ts'
import { testDesktop } from '../../../test/support/test-desktop.ts'
import { consoleToPage } from './console-to-page.ts'

const { desktop, folder, close } = await testDesktop({ test: 'src/desktop/bridge-for-tests.ts' })
afterAll(close)
desktop.channels.guard(() => undefined)

/** In the real developer tools: what their console speaks to, and a way to choose something else. */
const chosen = (name = '') => `(async () => {
  const all = root => [...root.querySelectorAll('*')].flatMap(e => (e.shadowRoot ? [e, ...all(e.shadowRoot)] : [e]))
  const button = () => all(document).find(e => e.matches('button') && e.title.startsWith('JavaScript context'))
  if (!button() || !'${name}') return button()?.innerText
  button().dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  await new Promise(drawn => setTimeout(drawn, 300))
  const item = all(document).find(e => e.matches('[role=menuitem]') && e.innerText.startsWith('${name}'))
  for (const type of ['click', 'mouseup']) item?.dispatchEvent(new MouseEvent(type, { bubbles: true }))
  return button().innerText
})()`

test('the console of the developer tools leaves the bridge for the page', async () => {
  const { page } = desktop.openWindow({
    bounds: { width: 900, height: 700 },
    look: 'main',
    shown: true,
    bridge: 'test',
  })
  await page.load('data:text/html,<title>Page</title>')
  page.toolsOpen = true
  const person = await personAtWindow(folder)
  const { run } = await person.window('devtools:')
  // The tools draw their toolbar in their own time, so the choice is repeated; a script that fails
  // becomes text that doesn't match, and the poll goes on. Starting from "desktop" gives the
  // switch something to do.
  await expect.poll(() => run(chosen('desktop')).catch(String)).toBe('desktop')
  expect(await consoleToPage(run, 'desktop')).toBe(true)
  // Without a name the script only reads the button and clicks nothing.
  await expect.poll(() => run(chosen())).toBe('top')
  person.leave()
  page.toolsOpen = false
  expect(page.toolsOpen).toBe(false)
})
