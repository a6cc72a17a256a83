import { readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { writeSwaps } from '../../src/vault/copy/clashes/beside/swaps-record.ts'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { copyFolder, writeAt } from '../support/folder-with.ts'
import { newPerson } from '../support/person.ts'
import { personAtWindow } from '../support/person-at-window.ts'

let ann: AtVelloran
let plans: string

beforeAll(async () => {
  ann = await openVelloran(newPerson('ann'))
  await ann.page.sees('history')
  const made = await ann.page.run(`velloranAPI.vaultCreateProject('Plans', '')`)
  plans = (made as { path: string }).path
  await ann.page.run(`velloranAPI.vaultCreateProject('Other plans', '')`)
  await ann.page.press('Ctrl+p')
  await ann.page.click('Plans')
  await ann.page.sees('There is nothing to save yet.')
  writeFileSync(join(plans, 'pump.txt'), 'brass\n')
  await ann.page.sees('Save 1 file')
})
afterAll(() => ann.close())

test('what somebody wrote about their changes waits for the next save when Velloran saves them first', async () => {
  const { page } = ann
  const field = `document.querySelector('.save input')?.value`
  await page.click('.save input')
  await page.type('brass, not steel')
  await page.run(`velloranAPI.vaultSaveNow(${JSON.stringify(plans)}, undefined, { all: true })`)
  await page.sees('These words wait for your next save.')
  expect(await page.run(field)).toBe('brass, not steel')

  writeFileSync(join(plans, 'pump.txt'), 'brass, 2 inches\n')
  await page.sees('Save 1 file')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
  const { rows } = (await page.run(`velloranAPI.vaultHistoryPage(${JSON.stringify(plans)}, null, 1)`)) as {
    rows: { message: string }[]
  }
  expect(rows[0]!.message).toBe('brass, not steel')
})

test('what somebody began to write is there after another project was open, and after the window was closed', async () => {
  const { page } = ann
  writeFileSync(join(plans, 'pump.txt'), 'brass, 3 inches\n')
  await page.sees('Save 1 file')
  // Whoever writes right after they chose a file goes on writing when the window draws that late.
  await page.run(`{
    const [late, draw] = [[], requestAnimationFrame]
    window.requestAnimationFrame = it => late.push(it)
    window.drawNow = () => new Promise(done => [...late, done].forEach(it => draw(it)))
  }`)
  await page.click('.file [title="pump.txt"]')
  await page.click('.save input')
  await page.run('drawNow()')
  await page.type('wider')
  await page.press('Ctrl+p')
  await page.click('Other plans')
  await page.sees('There is nothing to save yet.')
  await page.press('Ctrl+p')
  await page.click('Plans')
  await page.sees('Save 1 file')
  await page.reload()
  await expect.poll(() => page.run(`document.querySelector('.save input')?.value`)).toBe('wider')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
})

test('a click on a project counts when its picture comes while the mouse is down', async () => {
  const { page } = ann
  const comes = `for (const it of document.querySelectorAll('.thumb')) it.replaceWith(it.cloneNode(true))`
  for (const [name, words] of [
    ['Other plans', 'There is nothing to save yet.'],
    ['Plans', 'Everything is saved.'],
  ] as const) {
    await page.press('Ctrl+p')
    await page.run(`void addEventListener('mousedown', () => { ${comes} }, { once: true })`)
    await page.click(name)
    await page.sees(words)
  }
})

test('a deleted folder comes back at once, and makes no save', async () => {
  const { page } = ann
  const names = Array.from({ length: 21 }, (_, n) => `${n}.txt`)
  for (const name of names) writeAt(join(plans, 'scans', name), name)
  await page.sees('Save 21 files')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
  rmSync(join(plans, 'scans'), { recursive: true })
  await page.click('Bring scans back')
  await page.sees('21 files came back.')
  await page.sees('Everything is saved.')
  expect(readdirSync(join(plans, 'scans')).sort()).toEqual(names.sort())
})

test('a refused save of some files leaves none of them staged, which would keep Velloran from saving by itself', async () => {
  const { page } = ann
  for (let n = 0; n < 101; n++) writeAt(join(plans, 'old', `${n}.txt`), `${n}`)
  await page.sees('Save 101 files')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
  rmSync(join(plans, 'old'), { recursive: true })
  writeFileSync(join(plans, 'pump.txt'), 'brass, 4 inches\n')
  await page.sees('Save 102 files')
  await page.click('[aria-label="Save pump.txt"]')
  await page.press('Ctrl+s')
  await page.sees('Not saved: this save would delete')
  const staged = `velloranAPI.vaultStaged(${JSON.stringify(plans)}).then(({ staged }) => staged)`
  expect(await page.run(staged)).toEqual([])
  // It is past once they are back.
  await page.click('Bring old back')
  await expect.poll(() => page.text()).not.toContain('would delete')
  rmSync(join(plans, 'old'), { recursive: true })
  await page.sees('Save 101 files')
  await page.press('Ctrl+s')
  await page.click('Save, and delete them')
  await page.sees('Save 0 files')
  await page.click('[aria-label="Save pump.txt"]')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
})

test('a file that a save renamed is shown beside what it was under its old name', async () => {
  const { page } = ann
  renameSync(join(plans, 'pump.txt'), join(plans, 'valve.txt'))
  await page.sees('valve.txt')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
  await page.press('ArrowLeft')
  await page.sees('was pump.txt')
  await page.click('.file [title="valve.txt"]')
  await page.sees('Side by side')
  await page.press('Escape')
  await page.press('End')
  renameSync(join(plans, 'valve.txt'), join(plans, 'pump.txt'))
})

test('an earlier version can be read also after Velloran made room for newer ones', async () => {
  const { page } = ann
  await page.press('ArrowLeft')
  for (let look = 0; look < 2; look++) {
    await page.click('.file [title="valve.txt"]')
    await page.sees('Side by side')
    // Small pictures may still be on their way there.
    rmSync(join(ann.userData, 'vault', '.cache', 'shadow'), { recursive: true, maxRetries: 20 })
    await page.press('Escape')
  }
  await page.press('End')
})

test('a copy that is left of a settled clash stays out of saves, and the window says why', async () => {
  const copy = { path: 'pump~kept.txt', from: 'pump~bob.txt', of: 'pump.txt', at: 1 }
  writeFileSync(join(plans, copy.path), 'copper\n')
  writeSwaps(plans, { v: 1, paths: {}, kept: [copy] })
  await ann.page.sees('pump~kept.txt')
  await ann.page.press('Ctrl+s')
  await expect.poll(() => ann.page.text()).not.toContain('Not saved yet')
  await ann.page.sees('what you typed, to copy from')
  rmSync(join(plans, copy.path))
  await ann.page.sees('Everything is saved.')
})

test('what no save can hold is told, and not taken for saved', async () => {
  const odd = Buffer.from(join(plans, 'caf\xe9.txt'), 'latin1')
  writeFileSync(odd, 'tea\n')
  await ann.page.sees('no save can hold its name')
  expect(await ann.page.text()).not.toContain('Everything is saved.')
  rmSync(odd)
  await ann.page.sees('Everything is saved.')
})

test('a copy of another project that somebody put into this one is told, as its files are in no save', async () => {
  const copy = join(plans, 'old plans')
  copyFolder(join(plans, '..', 'Other plans'), copy)
  writeFileSync(join(copy, 'notes.txt'), 'ideas\n')
  await ann.page.sees('a project of its own')
  expect(await ann.page.text()).not.toContain('Everything is saved.')
  rmSync(copy, { recursive: true })
  await ann.page.sees('Everything is saved.')
})

test('what was written since the last save is in the history after an earlier version came back', async () => {
  const { page } = ann
  writeFileSync(join(plans, 'pump.txt'), 'a chapter more\n')
  await page.sees('Save 1 file')
  await page.press('ArrowLeft')
  await page.sees('Bring all of it back')
  await page.click('.file [title="pump.txt"]')
  await page.click('Bring this back')
  await page.sees('pump.txt came back as it was')
  const asked = `velloranAPI.vaultHistoryPage(${JSON.stringify(plans)}, null, 2)`
  const messages = await page.run(`${asked}.then(({ rows }) => rows.map(({ message }) => message))`)
  expect(messages).toEqual(['restored pump.txt', 'pump.txt before an earlier version came back'])
})

test('the window comes back to the same file after its browser crashed', async () => {
  writeFileSync(join(plans, 'pump.txt'), 'steel\n')
  await ann.page.click('.file [title="pump.txt"]')
  await ann.page.sees('Only pump.txt')
  // A file that was open for a moment only may be what crashed it.
  await expect.poll(() => ann.page.run('location.hash'), { timeout: 10_000 }).toContain('pump.txt')
  const before = await personAtWindow(ann.userData)
  await before.crashBrowser()
  const after = await vi.waitFor(() => personAtWindow(ann.userData), 20_000)
  await (await after.window('/app/')).sees('Only pump.txt')
  after.leave()
})
