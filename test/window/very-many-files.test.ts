/*
 * Puts 25,000 new files into a project and checks that the window still lists them quickly and to
 * the end. The first test begins the history, writes the files and measures the scrolling; the
 * second opens the same folder in the file view, so it needs the files from the first.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'

const MANY = 25_000
let ann: AtVelloran

beforeAll(async () => {
  const person = member(await startCloud(), 'Ann')
  const root = join(person.home, 'Documents', 'Marsh')
  mkdirSync(join(root, 'photos'), { recursive: true })
  writeFileSync(join(root, 'notes.txt'), 'one\n')
  ann = await openVelloran(person)
})
afterAll(() => ann.close())

test('lists 25,000 changed files, with only those in sight in the document', async () => {
  const { page } = ann
  await ann.keepHistory()
  const photos = join(ann.home, 'Documents', 'Marsh', 'photos')
  // The files come after the first save, so that they count as new ones.
  for (let number = 0; number < MANY; number++) writeFileSync(join(photos, `${number}.txt`), `${number}\n`)
  await page.sees('Save 25,000 files')
  await page.sees('25,000 files, all new')

  await page.click('25,000 files, all new')
  await page.sees('0.txt')
  // The function is kept as text because it runs in the page, not here. The brackets turn it into
  // an expression that can be called at once.
  const { rows, usual } = (await page.run(`(${scrolled})()`)) as { rows: number; usual: number }
  expect(rows).toBeLessThan(100)
  // This is the median of 121 frame times in milliseconds, so a few slow frames do not fail the
  // test.
  expect(usual).toBeLessThan(250)
  await page.sees('9999.txt')
})

test('shows a folder of 25,000 files to its end', async () => {
  const { page } = ann
  await page.click('Files')
  await page.click('photos')
  await page.sees('25,000 files')
  // The browser limits this number to the greatest possible scroll position. The last name there
  // is 9999.txt and not 24999.txt, as names sorted as text put the nines at the end.
  await page.run(`document.querySelector('.stage .scroll').scrollTop = 1e9`)
  await page.sees('9999.txt')
})

/** Goes through the whole list; answers how many rows there were at most, and how long a frame usually took. */
const scrolled = `async () => {
  const list = document.querySelector('.list .scroll')
  let [rows, last] = [0, performance.now()]
  const frames = []
  for (let step = 0; step <= 120; step++) {
    list.scrollTop = (list.scrollHeight * step) / 120
    await new Promise(requestAnimationFrame)
    rows = Math.max(rows, list.querySelectorAll('li').length)
    const now = performance.now()
    frames.push(now - last)
    last = now
  }
  return { rows, usual: frames.sort((a, b) => a - b)[frames.length >> 1] }
}`
