import { afterAll, beforeAll, expect, test } from 'vitest'
import { saveNow } from '../../src/vault/copy/cycle/save-cycle.ts'
import { pushNow } from '../../src/vault/copy/transfer/push-now.ts'
import { startVault } from '../../src/vault/start.ts'
import { type AtVelloran, openVelloran } from '../support/at-velloran.ts'
import { startCloud } from '../support/cloud.ts'
import { type SharedCopy, sharedProject } from '../support/shared-project.ts'

const TIDES = `The moon pulls the sea. It does so twice a day.

The sluice opens at four.

No dogs in May.
`

let ann: AtVelloran
let hers: SharedCopy

beforeAll(async () => {
  startVault()
  const [bobs, anns] = await sharedProject(await startCloud(), 'Marsh', { 'tides.md': TIDES }, 'Bob', 'Ann')
  hers = anns!
  const save = async (copy: SharedCopy, text: string) => {
    copy.write('tides.md', text)
    expect(await copy.does(root => saveNow(root))).toMatchObject({ ok: true, saved: true })
    expect(await copy.does(pushNow)).toMatchObject({ ok: true })
  }
  await save(bobs!, TIDES.replace('The moon pulls', 'The sun pulls').replace('four', 'five').replace('May', 'spring'))
  await save(hers, TIDES.replace('twice', 'often').replace('four', 'six').replace('May', 'June').replace(/\n/g, '\r\n'))
  ann = await openVelloran(hers)
})
afterAll(() => ann.close())

test('two changes of a text become one, with a choice wherever both changed the same', async () => {
  const { page } = ann
  await page.sees('In two versions')
  await page.click('.ways button:enabled:last-child')
  await page.sees('Next place, 2 left')
  await page.press('1')
  await page.press('Escape')
  await page.sees("Keep Bob's")
  expect(hers.read('tides.md')).toContain('opens at six')
  await page.click('.ways button:enabled:last-child')
  // What was chosen is still so.
  await page.sees('Next place, 1 left')
  await page.press('3')
  await page.click('Keep this text')
  await page.sees('Everything is saved.')
  const both =
    'The sun pulls the sea. It does so often a day.\n\nThe sluice opens at five.\n\nNo dogs in spring.\nNo dogs in June.\n'
  expect(hers.read('tides.md')).toBe(both.replace(/\n/g, '\r\n'))
})
