import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud, type TestCloud } from '../support/cloud.ts'

let ann: AtVelloran
let cloud: TestCloud
afterAll(() => ann.close())

test('what somebody left out of their saves is not sent along with the first ones', async () => {
  cloud = await startCloud()
  ann = await openVelloran(member(cloud, 'Ann'))
  const { page } = ann
  await page.sees('history')
  const { path } = (await page.run(`velloranAPI.vaultCreateProject('Plans', '')`)) as { path: string }
  await page.press('Ctrl+p')
  await page.click('Plans')
  await page.sees('There is nothing to save yet.')
  for (const name of ['plan.txt', 'diary.txt']) writeFileSync(join(path, name), name)
  await page.sees('Save 2 files')
  await page.click('[aria-label="Save diary.txt"]')
  await page.press('Ctrl+s')
  await page.sees('Save 0 files')
  const saves = () =>
    page.run(`velloranAPI.vaultHistoryPage(${JSON.stringify(path)}, null, 9).then(({ rows }) => rows.length)`)
  const before = await saves()
  await page.click('.sync')
  await page.sees('Everything sent')
  await page.sees('Save 0 files')
  expect(await saves()).toBe(before)
})

test('the files of a sent project are there at once, also while its cloud does not answer', async () => {
  const { page } = ann
  await cloud.rule({ delayMs: 60_000 })
  const asked = performance.now()
  await page.click('Files')
  await page.click('.found [title="plan.txt"]')
  expect(performance.now() - asked).toBeLessThan(6000)
  await cloud.goOn()
})

test('a lost computer is signed out in the window', async () => {
  const { page } = ann
  const lost = cloud.account('Ann')
  await page.press('Ctrl+,')
  await page.click('You')
  await page.sees('Your other computers')
  await page.click('[aria-label="A computer"] button')
  await ann.answer('Allow Velloran to end a sign-in', 'Allow')
  await expect.poll(() => page.text()).not.toContain('Your other computers')
  const headers = { authorization: `Bearer ${lost.credential}` }
  expect((await fetch(`${cloud.origin}/api/auth/get-session`, { headers })).status).toBe(401)
})
