/*
 * Breaks and mends a settings file on disk while the window is open, and checks that the window
 * gives the reason and that `--velloran-hook` comes and goes. The steps build on each other
 * through that one file.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { writeAt } from '../support/folder-with.ts'
import { newPerson } from '../support/person.ts'

let ann: AtVelloran
let settings = ''
beforeAll(async () => {
  const person = newPerson('ann')
  settings = join(person.home, '.claude/settings.json')
  // The doubled comma is no valid JSON. It is there before the window opens, so the first attempt
  // already meets it.
  writeAt(settings, '{ "theme": "dark",, }')
  ann = await openVelloran(person)
})
afterAll(() => ann.close())

test('the window says why an AI agent hears nothing, until its settings can be changed', async () => {
  const { page } = ann
  await page.sees('Which folder')
  await page.press('Ctrl+,')
  await page.click('AI agents')
  await page.click('Try again')
  await page.sees('not plain JSON')
  writeAt(settings, '{ "theme": "dark" }')
  await page.click('Try again')
  await expect.poll(() => page.text()).not.toContain('not plain JSON')
  expect(readFileSync(settings, 'utf8')).toContain('--velloran-hook')

  // What is left of ours in there is told also once they are to hear nothing.
  writeAt(settings, `${readFileSync(settings, 'utf8')},,`)
  await page.click('Tell them what changed in a project')
  await page.sees('not plain JSON')
  // Cuts off just the two commas added above, so the hook is still in the file and the next try
  // has something to remove.
  writeAt(settings, readFileSync(settings, 'utf8').slice(0, -2))
  await page.click('Try again')
  await expect.poll(() => page.text()).not.toContain('not plain JSON')
  expect(readFileSync(settings, 'utf8')).not.toContain('--velloran-hook')
})
