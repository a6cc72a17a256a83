import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { hostedProject } from '../support/hosted-project.ts'

let ann: AtVelloran
afterAll(() => ann.close())

test('a save comes back also while the cloud is away, and the window tells what of it did not', async () => {
  const cloud = await startCloud()
  const person = member(cloud, 'Ann')
  const { folder } = await hostedProject(cloud, person, 'plans', { 'a.txt': 'one', 'docs/b.txt': 'one' })
  // The start saves them, and then no file that is written later.
  for (const path of ['a.txt', 'docs/b.txt']) writeAt(join(folder, path), 'two')
  ann = await openVelloran(person)
  const { page } = ann
  const asks = (member: string, more: string) => page.run(`velloranAPI.${member}(${JSON.stringify(folder)}, ${more})`)
  await page.sees('When Velloran started')
  await asks('vaultPushNow', '{}')
  await asks('vaultSparseSet', `'exclude', [{ path: 'docs', inView: false }], false, false`)
  await asks('vaultPruneOutOfView', 'true')

  writeAt(join(folder, 'diary.txt'), 'mine')
  await page.click('[aria-label="Save diary.txt"]')
  await page.sees('Save 0 files')
  await cloud.kill()
  for (const save of ['Save 2 of 2', 'Save 1 of 2']) {
    await page.press('ArrowLeft')
    await page.sees(save)
  }
  await page.click('Bring all of it back')
  await page.sees('and 1 file that you left out')
  await page.click('Bring it back')
  await page.sees('2 files came back as in save 1. Left as now: 1 file not on this computer.')
  await page.sees('Everything is saved.')
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('one')
})
