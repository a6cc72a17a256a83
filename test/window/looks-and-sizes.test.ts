import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'
import { isSound } from '../support/is-sound.ts'
import type { SeenPage } from '../support/person-at-window.ts'

let ann: AtVelloran
let page: SeenPage

beforeAll(async () => {
  const person = member(await startCloud(), 'Ann')
  const root = join(person.home, 'Documents', 'Marsh')
  mkdirSync(join(root, 'chapters of the long book'), { recursive: true })
  writeFileSync(join(root, `${'a name without an end '.repeat(8)}.txt`), 'one\ntwo\n')
  writeFileSync(join(root, 'chapters of the long book', '<b>birds & co.md'), `# Birds\n\n${'w'.repeat(400)}\n`)
  mkdirSync(join(root, '.velloran', 'actions'), { recursive: true })
  writeFileSync(join(root, '.velloran', 'actions', 'count.yml'), 'on: push\nsteps: [{ run: "ls > count.txt" }]\n')
  ann = await openVelloran(person)
  page = ann.page
})
afterAll(() => ann.close())

test('the first start', async () => {
  await page.sees("Which folder's history do you want to keep?")
  await isSound(page)
})

test('a project with changes', async () => {
  await ann.keepHistory()
  writeFileSync(
    join(ann.home, 'Documents', 'Marsh', 'chapters of the long book', '<b>birds & co.md'),
    '# Birds\n\nnew\n',
  )
  await page.sees('Save 1 file')
  await isSound(page)
  await page.click('.file .name')
  await page.sees('Only <b>birds & co.md')
  await page.press(' ')
  await page.sees('Save 0 files')
  await page.press(' ')
  await page.sees('Save 1 file')
  await isSound(page)
})

test('an earlier save', async () => {
  await page.press('Escape')
  await page.press('ArrowLeft')
  await page.sees('Bring all of it back')
  await isSound(page)
})

test.each(['Files', 'Talk'])('%s', async tab => {
  await page.click(tab)
  await isSound(page)
})

test('search', async () => {
  await page.press('Ctrl+k')
  await page.type('zzz')
  await page.sees('Nothing here is called “zzz”.')
  await isSound(page)
  await page.press('Escape')
})

test.each([
  'Saving and sharing',
  'Files on this computer',
  'Never saved',
  'Actions',
  'Name and place',
  'You',
  'Look',
  'Downloads',
  'AI agents',
  'Updates',
])('the settings: %s', async part => {
  await page.press('Ctrl+,')
  await page.click(part)
  await isSound(page)
})

test('a line of its own', async () => {
  await page.press('Escape')
  await page.click('Marsh: another project')
  await page.click('Try something apart…')
  await page.click('Name of the line')
  await page.type('Night')
  await page.press('Enter')
  await page.sees('on Night')
  await expect.poll(() => page.run(`!document.querySelector('dialog')`)).toBe(true)
  writeFileSync(join(ann.home, 'Documents', 'Marsh', 'night.txt'), 'The owl.\n')
  await page.sees('Save 2 files')
  await page.press('Ctrl+s')
  await page.sees('into the main line')
  await isSound(page)
})

test('all projects', async () => {
  await page.press('Ctrl+p')
  await page.sees('Add a folder')
  await isSound(page)
})
