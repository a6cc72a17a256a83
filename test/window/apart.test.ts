/*
 * Drives the window through a side line and back, and reads the project's folder on disk to see
 * which files each line holds. The test runs in one sweep: a line is made and saved on, the main
 * line moves on without it, and then the two are brought together.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'

let ann: AtVelloran
let marsh = ''

beforeAll(async () => {
  const person = member(await startCloud(), 'Ann')
  marsh = join(person.home, 'Documents', 'Marsh')
  writeAt(join(marsh, 'birds.md'), 'The heron stands still.\n')
  ann = await openVelloran(person)
  await ann.keepHistory()
})
afterAll(() => ann.close())

test('what is tried apart stays out of the main line until it is brought in, and both versions of a file stay', async () => {
  const { page } = ann
  // Polls, because the window may still be writing the file when a click returns.
  const isBirds = (text: string) => expect.poll(() => readFileSync(join(marsh, 'birds.md'), 'utf8')).toBe(text)
  writeAt(join(marsh, 'night.md'), 'The owl.\n')
  await page.sees('Save 1 file')
  await page.click('Marsh: another project')
  await page.click('Try something apart…')
  await page.click('Name of the line')
  // A blank alone is no name, so the window has to ask again and make no line yet.
  await page.type(' ')
  await page.press('Enter')
  await page.sees('What should the line be called?')
  await page.type('Only night')
  await page.press('Enter')
  await page.sees('on Only night')
  await expect.poll(() => page.run(`!document.querySelector('dialog')`)).toBe(true)
  // `night.md` was not saved before the line was made and came along, so with this change two
  // files wait.
  writeAt(join(marsh, 'birds.md'), 'The heron sleeps.\n')
  await page.sees('Save 2 files')
  await page.press('Ctrl+s')
  await page.sees('Bring 2 files into the main line')

  await page.click('Go to the main line')
  await isBirds('The heron stands still.\n')
  expect(existsSync(join(marsh, 'night.md'))).toBe(false)
  // Changes the sentence that the side line changed too, which makes the clash further down.
  writeAt(join(marsh, 'birds.md'), 'The heron eats.\n')
  writeAt(join(marsh, 'plan.txt'), 'Print in May.\n')
  await page.sees('Save 2 files')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')

  await page.click('Marsh: another project')
  await page.click('Only night')
  await isBirds('The heron sleeps.\n')
  // The plan is new on the main line alone, and nothing that bringing in would change.
  await page.sees('Bring 2 files into the main line')
  await page.click('.file [title="birds.md"]')
  // The crossed-out word is the main line's, `eats`, so the view compares with where the main line
  // is now and not with `stands still`, from which both began.
  await expect.poll(() => page.run(`document.querySelector('.doc del')?.innerText`)).toBe('eats')

  await page.click('Bring 2 files into the main line')
  await page.click('Send it')
  // Of the two files `night.md` comes in by itself, while `birds.md` was changed on both lines and
  // waits for a choice.
  await page.sees('1 file of Only night came into the main line. birds.md is in two versions.')
  await page.click("Keep Only night's")
  await page.sees('Everything is saved.')
  await isBirds('The heron sleeps.\n')
  // `plan.txt` exists on the main line alone, and taking the side line's birds must not remove it.
  expect(['night.md', 'plan.txt'].every(name => existsSync(join(marsh, name)))).toBe(true)
})
