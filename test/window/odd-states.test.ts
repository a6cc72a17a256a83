/*
 * Drives one window through project states that mostly come about at a terminal or on the disk,
 * and checks both the words shown and the buttons that lead out again. The cloud, the window and
 * the Marsh folder are made once, and the tests run in the order written, starting from what the
 * one before has left. So the folder raw that the first test switches off is switched on in the
 * third, and the Reeds copy cloned in the fourth is used in the fifth. A test that is moved or run
 * alone lacks its starting point.
 */
import { chmodSync, existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud, type TestCloud } from '../support/cloud.ts'
import { copyFolder, writeAt } from '../support/folder-with.ts'
import { isSound } from '../support/is-sound.ts'
import { atTerminal } from '../support/quarn.ts'

let cloud: TestCloud
let ann: AtVelloran
let marsh = ''

beforeAll(async () => {
  cloud = await startCloud()
  const person = member(cloud, 'Ann')
  marsh = join(person.home, 'Documents', 'Marsh')
  writeAt(join(marsh, 'birds.md'), 'The heron stands still.\n')
  writeAt(join(marsh, 'raw/one.md'), 'As it came.\n')
  ann = await openVelloran(person)
  await ann.keepHistory()
  // The first save is sent before the tests begin, so that a later count such as "Send 1 save"
  // speaks only of what a test has added.
  await ann.page.click('.sync')
  await ann.page.sees('Everything sent')
})
afterAll(() => ann.close())

/** Somebody at a terminal, or an AI agent, puts the project into a state that the window has no button for. */
const quarn = (words: string) => atTerminal('Ann', ann.env).quarn(words)

test('the window says where the copy stands, and leads out of it', async () => {
  const { page } = ann
  writeAt(join(marsh, 'birds.md'), 'The heron sleeps.\n')
  await page.sees('Save 1 file')
  await page.press('Ctrl+s')
  await page.sees('Send 1 save')
  // Save 2 holds the sleeping heron, so going back to save 1 changes birds.md on the disk, and the
  // window has to count one changed file and place the copy at save 1 of 2.
  await quarn(`restore ${marsh} --save 1 --reset`)
  await page.sees('The folder is as it was in save 1. 1 file changed since.')
  await page.sees('as in save 1 of 2')
  await isSound(page)
  await page.click('Go to the newest')
  await page.sees('after save 2')

  // The owl is saved on night, but the push is made after switching back to main. The status must
  // still name nothing as unsent, so a save on a branch other than the current one counts too.
  await quarn(`branch ${marsh} new night`)
  await quarn(`branch ${marsh} switch night`)
  writeAt(join(marsh, 'night.md'), 'The owl.\n')
  await quarn(`commit ${marsh} -m owl`)
  await quarn(`branch ${marsh} switch main`)
  await quarn(`push ${marsh}`)
  await page.sees('Everything sent')
  expect(await quarn(`status ${marsh}`)).not.toContain('not sent')

  // With raw excluded, a file written into it lies on the disk but goes into no save. The window
  // must say so and must not claim that everything is saved.
  await quarn(`sparse-checkout ${marsh} --mode exclude --set raw`)
  writeAt(join(marsh, 'raw/two.md'), 'In no save.\n')
  await page.sees('not while “raw” is switched off')
  expect(await page.text()).not.toContain('Everything is saved.')
  await page.click('Settings')
  await page.sees('raw/two.md is not saved, and will not be while “raw” is off.')
  writeAt(join(marsh, 'raw/late.md'), 'Written meanwhile.\n')
  await page.sees('raw/late.md and raw/two.md are not saved')
  // Only raw/two.md may stay behind: the third test switches raw on again and expects exactly one
  // file to save.
  rmSync(join(marsh, 'raw/late.md'))
})

test('the window tells of a program that was unzipped, and of a history that is older than the files', async () => {
  const { page } = ann
  const program = join(marsh, 'count.sh')
  writeAt(program, 'ls\n')
  chmodSync(program, 0o755)
  await quarn(`commit ${marsh} -m program`)
  await quarn(`push ${marsh}`)
  // The joins resolve "..", so backup and newer become neighbours of Marsh and not files inside
  // it. The cast tells the compiler that the mapped array has three entries.
  const [history, backup, newer] = ['.quarn', '../backup', '../newer'].map(name => join(marsh, name)) as [
    string,
    string,
    string,
  ]
  // This copy knows the save in which count.sh can be run, but not the one made further down,
  // which is what makes it older than the files.
  copyFolder(history, backup)
  // By its time alone, the next save would pass for the one before.
  await wait(2500)
  // Going from 755 to 644 takes away the right to run the script and leaves its text as it was, so
  // the mode alone has to count as a change.
  chmodSync(program, 0o644)
  await page.press('Escape')
  await page.sees('can’t be run any more')
  await quarn(`commit ${marsh} -m unzipped`)
  renameSync(history, newer)
  renameSync(backup, history)
  await page.sees('An older history lies in this folder')
  await isSound(page)
  // The old history has to move out before the newer one comes back, since a folder cannot be
  // renamed onto one that has files in it.
  renameSync(history, backup)
  renameSync(newer, history)
  await quarn(`push ${marsh}`)
  await page.sees('Everything sent')
  await page.press('Ctrl+,')
  // The settings stay open at this section, where the next test clicks "raw" straight away.
  await page.click('Files on this computer')
})

test('a new copy takes the place of one that is lost', async () => {
  const { page } = ann
  await page.click('raw')
  // Checked alone is not enough: the box must also be enabled again before the test goes on.
  const isOn = `document.querySelector('.set .opt input').matches(':checked:enabled')`
  await expect.poll(() => page.run(isOn)).toBe(true)
  await page.press('Escape')
  await page.sees('Save 1 file')
  renameSync(marsh, `${marsh} of yesterday`)
  await page.run(`dispatchEvent(new Event('focus'))`)
  await page.sees('The folder is gone.')
  // Both steps stand in one function so that a failed attempt can be repeated from its beginning.
  // It is repeated once, and a second failure fails the test.
  const getsIt = async () => {
    await page.click('Get a new copy')
    await ann.answer('Where should the new copy live?', 'Get it here')
  }
  // The page passes over a click on what has only just come under the mouse.
  await getsIt().catch(getsIt)
  await page.sees('Everything is saved.')
  await expect.poll(() => existsSync(join(marsh, 'birds.md'))).toBe(true)
  const projects =
    'velloranAPI.vaultProjectsState().then(({ projects }) => projects.map(({ path, name }) => [path, name]))'
  // Exactly one entry, with the old path and name, shows that the new copy replaced the lost one
  // in the list and was not added beside it.
  expect(await page.run(projects)).toEqual([[marsh, 'Marsh']])
})

test('whoever may only read is not asked to send', async () => {
  const { page } = ann
  const ben = member(cloud, 'Ben')
  const terminal = atTerminal('Ben', ben.env)
  const reeds = join(ben.home, 'Reeds')
  writeAt(join(reeds, 'reed.md'), 'Tall.\n')
  await terminal.quarn(`init ${reeds}`)
  await terminal.quarn(`push ${reeds}`)
  cloud.share('Reeds', 'ann@example.com', 'read')
  const copies = join(ann.home, 'copies')
  await quarn(`clone Reeds --into ${copies} --all`)
  await page.press('Ctrl+p')
  await page.click('Reeds')
  await page.sees('Nothing new')
  writeAt(join(copies, 'Reeds/reed.md'), 'Taller.\n')
  await page.sees('Save 1 file')
  await page.press('Ctrl+s')
  await page.sees('1 save only here')
  await page.sees('your saves stay on this computer')
  expect(await page.text()).not.toContain('Send')
  await isSound(page)
})

test('whoever is taken off a project goes on with their copy of it', async () => {
  const { page } = ann
  const { repositoryId } = JSON.parse(await quarn(`people ${join(ann.home, 'copies/Reeds')} --json`))
  // The role null takes Ann off the project. The cloud is given the id that the terminal printed,
  // not the name Reeds.
  const mayNow = (role: string | null) =>
    cloud.change('share', { project: repositoryId, email: 'ann@example.com', role })
  // With the right to write, the save that had to stay on this computer in the test before becomes
  // one that can be sent.
  await mayNow('write')
  await page.run(`dispatchEvent(new Event('focus'))`)
  await page.sees('Send 1 save')
  // They learn it as they send.
  await mayNow(null)
  await page.press('Ctrl+Shift+S')
  await page.sees('Sending')
  await expect.poll(() => page.text()).not.toContain('Sending')
  await page.sees('The cloud does not open this project to')
  await page.press('Ctrl+,')
  await page.click('Saving and sharing')
  await page.click('Keep it here alone')
  await page.click('Send now')
  // Ben's project is still there, and has the address.
  await page.click('Make it a project of its own')
  await page.click('Make it one')
  await page.sees('Ann (you)')
  await page.press('Escape')
  await page.sees('Everything sent')
})
