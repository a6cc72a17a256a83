import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { copyFolder, writeAt } from '../support/folder-with.ts'
import { newPerson } from '../support/person.ts'

let ann: AtVelloran
beforeAll(async () => {
  ann = await openVelloran(newPerson('Ann'))
})
afterAll(() => ann.close())

test('all folders that are dropped become projects, one that is known is opened, and a file is explained', async () => {
  const { page } = ann
  const [marsh, dunes] = ['Marsh', 'Dunes'].map(name => join(ann.home, name)) as [string, string]
  for (const folder of [marsh, dunes]) writeAt(join(folder, 'birds.md'), 'A heron.\n')
  await page.sees("Which folder's history do you want to keep?")
  await page.dragIn([join(marsh, 'birds.md')])
  await page.sees('A project is a folder: drop the one that holds the file.')
  await page.dragIn([marsh, dunes])
  for (const folder of [marsh, dunes]) await ann.answer(`Make a project of ${folder}`, 'Make it a project')
  await page.sees('Add a folder')
  await page.sees('Marsh')
  await page.sees('Dunes')
  await page.dragIn([marsh])
  await page.sees('Everything is saved.')
})

test('a file that the next save leaves out stays so while somebody looks at another project, and in a new window', async () => {
  const { page } = ann
  const open = async (name: string) => {
    await page.press('Ctrl+p')
    // As after a click beside the field.
    await page.run('document.activeElement.blur()')
    await page.press('Ctrl+p')
    await expect.poll(() => page.run('document.activeElement.type')).toBe('search')
    await page.type(name)
    await page.press('Enter')
    await expect.poll(() => page.run('document.title')).toBe(`${name} – Velloran`)
  }
  writeAt(join(ann.home, 'Marsh', 'birds.md'), 'Two herons.\n')
  await page.click('[aria-label="Save birds.md"]')
  await open('Dunes')
  await open('Marsh')
  await page.sees('Save 0 files')
  await page.reload()
  await page.sees('Save 0 files')
})

test('a folder that was added by mistake leaves the list as it is, and so does one that was deleted', async () => {
  const { page } = ann
  await page.press('Ctrl+,')
  await page.click('Name and place')
  await page.click('Take it off the list')
  await page.sees('Take Marsh off the list?')
  await page.click('dialog .main')
  await expect.poll(() => page.run('document.title')).toBe('Dunes – Velloran')
  // An engine that looked into it may still be closing its store.
  await vi.waitFor(() => rmSync(join(ann.home, 'Dunes'), { recursive: true, force: true }))
  await page.click('Take it off the list')
  await page.sees("Which folder's history do you want to keep?")

  await page.dragIn([join(ann.home, 'Marsh')])
  await page.sees('The first save')
})

test('somebody who copied a project to begin another one with it is told that both share their saves', async () => {
  const { page } = ann
  const moor = join(ann.home, 'Moor')
  copyFolder(join(ann.home, 'Marsh'), moor)
  await page.press('Ctrl+p')
  await page.dragIn([moor])
  await ann.answer(`Make a project of ${moor}`, 'Make it a project')
  await page.sees('This folder is a copy, and shares its saves')
  await page.press('Ctrl+,')
  await page.sees('It shares its saves with Marsh')
})
