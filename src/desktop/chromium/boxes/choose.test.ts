/*
 * Drives the chooser as a person would: a test asks the desktop for a choice, finds the window by
 * its title, presses keys or clicks, and compares the awaited answer with paths on disk. One
 * desktop, one person and one folder are made in beforeAll and shared, so what a test makes in
 * that folder stays for the tests after it. The chooser answers paths and writes no file itself,
 * which is why a saved name such as new.png never appears in the folder.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type PersonAtWindow, personAtWindow } from '../../../../test/support/person-at-window.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { testDesktop } from '../../../../test/support/test-desktop.ts'
import type { Choice } from '../../desktop.ts'

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 })

let open: Awaited<ReturnType<typeof testDesktop>>
let person: PersonAtWindow
let folder: string
beforeAll(async () => {
  folder = tempFolder('chosen')
  // Names with a leading dot stay out of the list until Ctrl+h, so .kept and .hidden.txt don't
  // disturb the tests that don't ask for them.
  for (const name of ['Letters', 'Plans', '.kept']) mkdirSync(join(folder, name))
  for (const name of ['page 10.txt', 'page 9.txt', 'house.png', '.hidden.txt']) writeFileSync(join(folder, name), name)
  open = await testDesktop({}, { look: () => 'dark' })
  person = await personAtWindow(open.folder)
})
afterAll(async () => {
  // Both are still undefined if beforeAll failed early, hence the optional calls.
  person?.leave()
  await open?.close()
})

/** Somebody chooses by keys alone. */
async function choosing(choice: Omit<Choice, 'title'>, ...keys: string[]): Promise<string[]> {
  // The title is made of the keys so that the window can be found by it: the one key "sees
  // Letters" gives "Choose sees Letters".
  const title = `Choose ${keys.join(' ')}`
  // Not awaited here, because the promise settles only when the window is answered, and the keys
  // that do so come below. A start in the choice wins over the shared folder.
  const chosen = open.desktop.choose({ start: folder, ...choice, title })
  const chooser = await person.window(title)
  for (const key of keys) {
    if (key.startsWith('sees ')) await chooser.sees(key.slice(5))
    else if (key.startsWith('types ')) await chooser.type(key.slice(6))
    else await chooser.press(key)
  }
  return chosen
}

test('several files of one kind, in the order that people count', async () => {
  const texts: Omit<Choice, 'title'> = { what: 'file', several: true, filters: [{ name: 'Texts', endings: ['txt'] }] }
  // Page 9 is listed before page 10, so Shift+ArrowDown from the first match takes in the second.
  // Sorted as plain text, page 10 would come first.
  const chosen = await choosing(texts, 'types page', 'Shift+ArrowDown', 'Enter')
  expect(chosen).toEqual([join(folder, 'page 9.txt'), join(folder, 'page 10.txt')])
})

test('the last of very many files', async () => {
  const start = tempFolder('many')
  // Counted as numbers, 900.txt is the last name; as plain text it would be 99.txt.
  for (let i = 1; i <= 900; i++) writeFileSync(join(start, `${i}.txt`), '')
  expect(await choosing({ what: 'file', start }, 'sees 1.txt', 'End', 'sees 900.txt', 'Enter')).toEqual([
    join(start, '900.txt'),
  ])
})

test('a folder that is made on the way', async () => {
  const chosen = choosing({ what: 'folder', make: true, button: 'Use it' }, 'sees Letters')
  const chooser = await person.window('Choose sees Letters')
  await chooser.click('New folder')
  await chooser.click('Name of the new folder')
  await chooser.type('Letters')
  await chooser.press('Enter')
  await chooser.sees('"Letters" is there already')
  // A refused name leaves the line open with its text, so typing " 2" makes it "Letters 2".
  await chooser.type(' 2')
  await chooser.press('Enter')
  await chooser.sees('Letters 2')
  await chooser.click('Use it')
  expect(await chosen).toEqual([join(folder, 'Letters 2')])
  expect(readdirSync(folder)).toContain('Letters 2')
})

test('the folder that is shown when a file in it is picked', async () => {
  const chosen = open.desktop.choose({ what: 'folder', start: folder, button: 'Use it', title: 'Where the house is' })
  const chooser = await person.window('Where the house is')
  await chooser.sees('house.png')
  // This picks house.png, but a file doesn't count when a folder is wanted, so the answer falls
  // back to the folder that is shown.
  await chooser.type('house')
  expect(await chooser.text()).not.toContain('New folder')
  await chooser.click('Use it')
  expect(await chosen).toEqual([folder])
})

test('nothing, when the window is closed that it belongs to', async () => {
  const bounds = { width: 800, height: 600 }
  const window = open.desktop.openWindow({ bounds, look: 'main', shown: true, mayClose: () => false })
  await window.page.load('data:text/html,below')
  const chosen = open.desktop.choose({ what: 'folder', title: 'Above' }, window)
  await person.window('Above')
  // Hiding the window below is enough to end the chooser with an empty answer.
  window.act('hide')
  expect(await chosen).toEqual([])
  window.act('destroy')
})

test('in the colours that somebody chose for the application', async () => {
  const chosen = open.desktop.choose({ what: 'folder', title: 'Dark' })
  const chooser = await person.window('Dark')
  // This colour depends on the dark look that beforeAll hands to the desktop.
  expect(await chooser.run('getComputedStyle(document.body).backgroundColor')).toBe('rgb(24, 32, 37)')
  await chooser.close()
  expect(await chosen).toEqual([])
})

test('a path that somebody types, hidden files, and the way back out', async () => {
  expect(
    await choosing(
      { what: 'folder', start: '/' },
      'Ctrl+l',
      `types ${folder}`,
      'Enter',
      'sees Plans',
      'Ctrl+h',
      'types .k',
      'Enter',
      'sees Nothing here',
      'Backspace',
      'sees Plans',
      'types pl',
      'Enter',
      'sees Nothing here',
      'Enter',
    ),
  ).toEqual([join(folder, 'Plans')])
})

test('a file whose path somebody types', async () => {
  // The typed path leads to the file's folder with the file already picked, so one more Enter
  // answers it.
  const file = join(folder, 'house.png')
  expect(
    await choosing(
      { what: 'file', start: '/' },
      'Ctrl+l',
      'types /nowhere',
      'Enter',
      'sees There is no such folder',
      'Ctrl+l',
      `types ${file}`,
      'Enter',
      'sees Plans',
      'Enter',
    ),
  ).toEqual([file])
})

test('saving over a file only when the person says so again', async () => {
  const start = join(folder, 'house.png')
  expect(await choosing({ what: 'save', start }, 'Enter', 'sees is there already', 'Escape')).toEqual([])
  expect(await choosing({ what: 'save', start }, 'Enter', 'sees is there already', 'Enter')).toEqual([start])
  expect(await choosing({ what: 'save', start: join(folder, 'new.png') }, 'Enter')).toEqual([join(folder, 'new.png')])
  // no/roof would lie in a folder that doesn't exist, so the answer is refused and the window
  // stays. Ctrl+a then lets "roof" replace the text, and it takes .png from the start.
  const nowhere = ['types no/roof', 'Enter', `sees There is no folder ${join(folder, 'no')}`, 'Ctrl+a']
  expect(await choosing({ what: 'save', start }, ...nowhere, 'types roof', 'Enter')).toEqual([join(folder, 'roof.png')])
})
