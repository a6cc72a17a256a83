import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud, type TestCloud } from '../support/cloud.ts'
import { hostedProject } from '../support/hosted-project.ts'
import { personAtWindow } from '../support/person-at-window.ts'
import { atTerminal } from '../support/quarn.ts'

let ann: AtVelloran
let cloud: TestCloud
let folder: string
beforeAll(async () => {
  cloud = await startCloud()
  const person = member(cloud, 'Ann')
  folder = (await hostedProject(cloud, person, 'plans', { 'a.txt': 'a' })).folder
  ann = await openVelloran(person)
})
afterAll(() => ann.close())

test('a post that waits for the cloud stays in sight, and one that the cloud refuses comes back to be written anew', async () => {
  const { page } = ann
  await cloud.rule({ method: 'POST', path: '/board', status: 503 })
  await page.click('Talk')
  await page.click('textarea')
  await page.type('who has the key?')
  await page.press('Ctrl+Enter')
  await page.sees('waits to be sent')
  await page.run(`velloranAPI.vaultThreadWrite(${JSON.stringify(folder)}, { path: 'a.txt' }, 'is it old?', {})`)
  await page.reload()
  await page.click('Talk')
  await page.click('a.txt')
  await page.sees('is it old?')
  await page.click('The whole project')
  await page.sees('waits to be sent')
  await page.sees('who has the key?')

  await cloud.clear()
  await cloud.rule({ method: 'POST', path: '/board', status: 200, json: { answers: [{ message: 'no room' }] } })
  await page.sees('Not sent. No room')
  await page.reload()
  await page.click('Talk')
  // As where the page was loaded anew before it had heard that this is on its way.
  await page.run(`document.querySelector('textarea').select()`)
  await page.type('who has the key?')
  await page.click('Write it anew')
  await expect.poll(() => page.run('document.activeElement.value')).toBe('who has the key?')
  await cloud.clear()
  await page.press('Ctrl+Enter')
  await expect.poll(() => page.text()).toMatch(/^You \d\d:\d\d.*\nwho has the key\?$/m)
  expect(await page.text()).not.toContain('not sent')
  await page.click('Changes')
})

test('a page that is loaded anew goes on telling of what is sent, and a new window hears the verdict that comes later', async () => {
  await ann.page.sees('Everything sent')

  writeFileSync(join(folder, 'b.txt'), 'b')
  await ann.page.sees('Save 1 file')
  await ann.page.press('Ctrl+s')
  await ann.page.sees('Send 1 save')
  await cloud.rule({ service: 'vault', path: 'engine/land', delayMs: 60_000 })
  await ann.page.click('.sync')
  await ann.page.sees('1 byte of 1 byte')
  await ann.page.reload()
  await ann.page.sees('Sending')
  expect(await ann.page.text()).not.toContain('Send 1 save')
  await cloud.goOn()
  await ann.page.sees('Everything sent')

  const elsewhere = atTerminal('Ann-elsewhere', cloud.account('Ann').env)
  await elsewhere.quarn('clone plans --into . --all')
  writeFileSync(join(elsewhere.home, 'plans/c.txt'), 'c')
  await elsewhere.quarn('commit -m c', 'plans')
  await elsewhere.quarn('push', 'plans')
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: null })
  writeFileSync(join(folder, 'd.txt'), 'd')
  const sent = ann.page.run(`(async () => {
    await velloranAPI.vaultSaveNow('${folder}', 'd', { all: true })
    return (await velloranAPI.vaultPushNow('${folder}')).pushed.accepted
  })()`)
  expect(await sent).toBe(true)
  // Hidden, it is another window.
  await ann.page.run('void setTimeout(electronAPI.close)')
  await ann.page.gone()
  const page = await (await personAtWindow(ann.userData)).window('/app/')
  await page.run('window.verdicts = []; velloranAPI.onPushVerdict(({ verdict }) => verdicts.push(verdict)); 1')
  await cloud.change('land', {})
  await expect.poll(() => page.run('verdicts'), { timeout: 20_000 }).toEqual(['merged'])
})
