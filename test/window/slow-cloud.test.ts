/*
 * Looks at a cloud that answers late or not at all, and at what the window lets somebody do
 * meanwhile. Both tests share one window and the Boats project. The second ends the cloud for
 * good, so nothing that needs it can come after.
 */
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud, type TestCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal } from '../support/quarn.ts'

let cloud: TestCloud
let ann: AtVelloran
afterAll(() => ann.close())

test('whoever has saves sent by themselves goes on saving while the cloud is slow to take one', async () => {
  cloud = await startCloud()
  const person = member(cloud, 'ann')
  const boats = join(person.home, 'Documents', 'Boats')
  writeAt(join(boats, 'a.txt'), 'one\n')
  ann = await openVelloran(person)
  const { page } = ann
  await ann.keepHistory()
  await page.click('.sync')
  await page.sees('Everything sent')
  await page.run(`velloranAPI.vaultSetAutoPush(${JSON.stringify(boats)}, true)`)

  // One request is held for up to a minute, so the sending of one save is still under way while
  // the next is written and saved.
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  for (const text of ['two', 'three']) {
    writeAt(join(boats, 'a.txt'), `${text}\n`)
    await page.sees('Save 1 file')
    await page.press('Ctrl+s')
    await page.sees('Everything is saved.')
  }
  await page.sees('Sending')
  await cloud.goOn()
  await page.sees('Everything sent')
  // Beginning the history made save 1, and "two" and "three" made saves 2 and 3.
  expect(await page.text()).toContain('Now after save 3')
})

test('a tag that waits for a silent cloud is told of also to whoever was in another project meanwhile', async () => {
  const { page } = ann
  const { quarn } = atTerminal('ann', ann.env)
  writeAt(join(ann.home, 'trains/b.txt'), 'one\n')
  await quarn('init trains')
  await quarn('tag Boats a.txt --add misty')
  await page.click('Files')
  await page.click('a.txt')
  await page.click('[title^="Talk and tags"]')
  await page.sees('misty')
  await cloud.kill()
  await page.click('[aria-label="Take misty off"]')
  await page.sees('Not sent yet: misty taken off.')
  // Leaving for trains and returning to Boats shows that the notice outlasts a change of project.
  for (const name of ['trains', 'Boats']) {
    await page.press('Ctrl+p')
    await page.click(name)
    await page.sees('Changes')
  }
  await page.click('Files')
  await page.click('a.txt')
  await page.click('[title^="Talk and tags"]')
  await page.sees('Not sent yet: misty taken off.')
})
