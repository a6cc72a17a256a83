import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'

let ann: AtVelloran
afterAll(() => ann.close())

test('whoever has saves sent by themselves goes on saving while the cloud is slow to take one', async () => {
  const cloud = await startCloud()
  const person = member(cloud, 'ann')
  const boats = join(person.home, 'Documents', 'Boats')
  writeAt(join(boats, 'a.txt'), 'one\n')
  ann = await openVelloran(person)
  const { page } = ann
  await ann.keepHistory()
  await page.click('.sync')
  await page.sees('Everything sent')
  await page.run(`velloranAPI.vaultSetAutoPush(${JSON.stringify(boats)}, true)`)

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
  expect(await page.text()).toContain('Now after save 3')
})
