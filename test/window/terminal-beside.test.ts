/*
 * Keeps one window open on a project called plans while terminals save, stage, switch branches,
 * edit the ignore list, move the project and at last forget it. After each of these the window
 * must show the new state without being reloaded, and must keep what somebody has begun in it. The
 * steps form one long chain, each starting from the folder as the last one left it.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal } from '../support/quarn.ts'

let ann: AtVelloran
afterAll(() => ann.close())

test('the window shows what a terminal does, also with projects that this makes, moves and takes off the list', async () => {
  const person = member(await startCloud(), 'ann')
  const terminal = atTerminal('ann', person.env)
  ann = await openVelloran(person)
  const { page } = ann
  await page.sees('history')

  writeAt(join(terminal.home, 'plans/a.txt'), 'one\n')
  await terminal.quarn('init plans')
  await page.sees('Everything is saved.')

  // Who comes back to the window sees what somebody else saved in the folder, at a computer that tells this one nothing.
  const plans = join(terminal.home, 'plans')
  const elsewhere = atTerminal('ben')
  await elsewhere.quarn(`init ${plans} --yes`)
  writeAt(join(plans, 'b.txt'), 'one\n')
  await page.sees('Save 1 file')
  await elsewhere.quarn(`commit ${plans} -m ben`)
  await page.run(`dispatchEvent(new Event('focus'))`)
  await page.sees('Everything is saved.')

  writeAt(join(terminal.home, 'plans/a.txt'), 'two\n')
  await page.sees('Save 1 file')
  await page.run(`velloranAPI.vaultSetAutoVersion(${JSON.stringify(join(terminal.home, 'plans'))}, true)`)
  await page.sees('Saved by itself after')
  // Staging a file by hand holds back the automatic save that was just switched on, so the window
  // now waits for a commit.
  await terminal.quarn('add plans a.txt')
  await page.sees('Waits for you to save')
  await terminal.quarn('commit plans -m two')
  await page.sees('Everything is saved.')

  await page.click('.sync')
  await page.sees('Everything sent')
  await terminal.quarn('branch plans new draft')
  await terminal.quarn('branch plans switch draft')
  await page.sees('on draft')
  await page.sees('Everything sent')

  // A list that is read here already keeps what the terminal puts on it.
  await page.press('Ctrl+,')
  await page.click('Never saved')
  // The list has to be read into the page before the terminal changes the file; otherwise there
  // would be nothing to merge.
  await expect.poll(() => page.run('document.querySelector("textarea")?.value')).toContain('.quarn/')
  writeAt(join(terminal.home, 'plans/mine.txt'), 'mine\n')
  await terminal.quarn('ignore plans mine.txt')
  await page.click('textarea')
  await page.press('Ctrl+Home')
  await page.type('x.tmp')
  await page.press('Enter')
  await page.click('Keep this list')
  const list = () => readFileSync(join(terminal.home, 'plans/.quarnignore'), 'utf8')
  // The new line typed at the top and the one from the terminal must both be there. The s flag
  // lets the dot run across the lines between them.
  await expect.poll(list).toMatch(/^x\.tmp\n.*mine\.txt\n/s)
  await page.press('Escape')

  // What somebody began goes along with the project.
  for (const name of ['a.txt', 'b.txt']) writeAt(join(terminal.home, 'plans', name), 'three\n')
  // Two files have changed, and this click leaves out b.txt, so one remains to save. That choice
  // and the typed message must survive the move.
  await page.click('[aria-label="Save b.txt"]')
  await page.sees('Save 1 file')
  await page.click('.save input')
  await page.type('wider')
  await terminal.quarn('move plans pumps')
  // The part of the address after # holds the project's path as JSON, and it has to follow the
  // folder to its new name.
  await expect
    .poll(() => page.run('JSON.parse(decodeURIComponent(location.hash.slice(1))).project'))
    .toBe(join(terminal.home, 'pumps'))
  await page.sees('Save 1 file')
  expect(await page.run(`document.querySelector('.save input').value`)).toBe('wider')
  await terminal.quarn('forget pumps')
  await page.sees("Which folder's history")
})
