/*
 * Drives two running Velloran windows, Ann's and Bob's, against one test cloud, and checks both
 * what the pages show and what lies in the project folders. The tests share the windows, the cloud
 * and the two folder paths, and each starts from the files, saves and open view that the one
 * before left. So they have to run from the top and in order: the save numbers and file counts
 * they wait for add up over the whole run. Bob's real folder is known only after the second test,
 * which reads it from his window.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud, type TestCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { isSound } from '../support/is-sound.ts'
import type { Place, SeenPage } from '../support/person-at-window.ts'
import { tempFolder } from '../support/temp-folder.ts'

let ann: AtVelloran
let bob: AtVelloran
/** Where each of them has the project. */
const marsh = { ann: '', bob: tempFolder('not there yet') }

let cloud: TestCloud
// The cloud comes first, because both members are made from it. Ann's three files are written
// before her window opens, so her first save holds all of them, and Bob is later told of "3
// files".
beforeAll(async () => {
  cloud = await startCloud()
  const [first, second] = [member(cloud, 'Ann'), member(cloud, 'Bob')]
  // The last part of the path is also the project's name: the window title and `cloud.share` use
  // "Marsh".
  marsh.ann = join(first.home, 'Documents', 'Marsh')
  await paint(marsh.ann, 'cover.png', 'teal')
  writeAt(join(marsh.ann, 'birds.md'), 'The heron stands still.\nIt eats fish.\n')
  writeAt(join(marsh.ann, 'plan.txt'), 'Print in May.\n')
  ;[ann, bob] = await Promise.all([openVelloran(first), openVelloran(second)])
})

afterAll(() => Promise.all([ann.close(), bob.close()]))

// Beginning the history makes save 1 and `Ctrl+s` makes save 2; the steps through time below count
// on exactly these two.
test('keeps the history of a folder, shows what changed, and goes back', async () => {
  const { page } = ann
  await page.sees("Which folder's history do you want to keep?")
  await ann.keepHistory()

  // Two of the three files change, hence "Save 2 files"; plan.txt stays as it is in save 1.
  await paint(marsh.ann, 'cover.png', 'orange')
  writeAt(join(marsh.ann, 'birds.md'), 'The heron waits still.\nIt eats fish.\n')
  await page.sees('Save 2 files')
  await page.click('.file [title="birds.md"]')
  await expect.poll(() => page.run('document.title')).toBe('birds.md – Marsh – Velloran')
  // The old and new text differ in one word, so one word is struck out, "stands", and one is put
  // in, "waits". Only the first look polls: once the one mark is drawn, the other has to be there
  // too.
  await expect.poll(() => marked(page, '.doc del')).toEqual(['stands'])
  expect(await marked(page, '.doc ins')).toEqual(['waits'])
  await page.click('.file:has([title="cover.png"]) .thumb')
  await shows(page, '.two .pic img', 2)

  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
  await page.press('Escape')
  // The knob of the time is taken at its right edge, too.
  const knob = (await page.run(
    `(({ left, top }) => ({ x: left + 7, y: top + 8 }))(document.querySelector('.head-at').getBoundingClientRect())`,
  )) as Place
  // Dropped far to the left, the knob stands at the oldest save. `End` then goes past the newest
  // save to the present, which is why one `ArrowLeft` lands on save 2 and not on save 1.
  await page.drag(knob, { ...knob, x: 30 })
  await page.sees('Save 1 of 2')
  await page.press('End')
  await page.press('ArrowLeft')
  await page.sees('Save 2 of 2')
  // What that save made is here already: the version before comes back.
  await page.click('.file [title="birds.md"]')
  await page.click('Bring this back')
  await page.sees('birds.md came back as it was in save 1.')
  // Read without polling: when the page says that the file came back, it must be on the disk
  // already.
  expect(readFileSync(join(marsh.ann, 'birds.md'), 'utf8')).toContain('stands still')
})

test('sends the project, and somebody else takes it by its link', async () => {
  await ann.page.click('.sync')
  await ann.page.sees('Everything sent')
  // Kim is let in at the cloud and not through the window, so Ann's page has to list somebody whom
  // it did not invite itself.
  cloud.account('Kim')
  cloud.share('Marsh', 'kim@example.com', 'read')
  await ann.page.press('Ctrl+,')
  await ann.page.sees('Who can open Marsh')
  // Somebody who was let into this project alone.
  await ann.page.click('[aria-label="Kim"] button')
  await ann.page.click('Take them out')
  await expect.poll(() => ann.page.text()).not.toContain('kim@example.com')
  await expect.poll(() => ann.page.run(LINK)).toContain('/s/')
  const link = String(await ann.page.run(LINK))
  await ann.page.click("Somebody's e-mail address")
  await ann.page.type('bob@example.com')
  await ann.page.click('Let them in')
  await ann.answer('Allow Velloran to let bob', 'Allow')
  await ann.page.sees('bob@example.com')
  await ann.page.click("Somebody's e-mail address")
  // No account was made for iva, unlike for Bob and Eve. The invitation therefore waits, and is
  // taken back instead of a person being taken out.
  await ann.page.type('iva@example.com')
  await ann.page.press('Enter')
  await ann.answer('Allow Velloran to let iva', 'Allow')
  await ann.page.sees('They have not come yet.')
  await ann.page.click('Take it back')
  await expect.poll(() => ann.page.text()).not.toContain('iva@example.com')
  // Eve has an account, so she counts as let in at once and leaves by the same two clicks as Kim.
  cloud.account('Eve')
  await ann.page.click("Somebody's e-mail address")
  await ann.page.type('eve@example.com')
  await ann.page.press('Enter')
  await ann.answer('Allow Velloran to let eve', 'Allow')
  await ann.page.click('[aria-label="Eve"] button')
  await ann.page.click('Take them out')
  await expect.poll(() => ann.page.text()).not.toContain('eve@example.com')
  // Their button went with them.
  await expect.poll(() => ann.page.run('document.activeElement.innerText')).toBe('Who can open Marsh')
  await ann.page.press('Escape')

  const { page } = bob
  // What he was let into comes to his list of projects by itself, and takes the place of the first start.
  await page.sees('Get a copy')
  await page.click('From a link')
  await page.sees('Somebody sent you a link')
  await page.type(link)
  // The first Enter looks up the link and tells what is behind it; the second one takes the copy.
  await page.press('Enter')
  await page.sees('3 files, ')
  await page.press('Enter')
  await page.sees('Everything is saved.')
  // The window keeps its state as encoded JSON behind the `#` of its address, and `slice(1)` drops
  // that sign. The later tests write into this folder, so it must be set before they run.
  marsh.bob = String(await page.run('JSON.parse(decodeURIComponent(location.hash.slice(1))).project'))
  await expect.poll(() => readdirSync(marsh.bob)).toContain('birds.md')
  await page.press('Ctrl+,')
  // Ann's address is awaited first. Without that, the check for missing buttons would also pass on
  // a panel that is not filled yet.
  await page.sees('ann@example.com')
  expect(await page.text()).not.toMatch(/Delete the copy in the cloud|Take out/)
  await page.press('Escape')
})

test('gets what the other one changed, and settles three files in two versions, each in another way', async () => {
  // Bob changes all three files on top of save 3 and sends them as his save 4. Ann then changes
  // the same three without having got his, so each file ends up in two versions.
  writeAt(join(marsh.bob, 'birds.md'), "Bob's heron.\n")
  writeAt(join(marsh.bob, 'plan.txt'), 'Print in June, says Bob.\n')
  await paint(marsh.bob, 'cover.png', 'navy')
  await bob.page.sees('Save 3 files')
  await bob.page.press('Ctrl+s')
  await bob.page.sees('Send 1 save')
  await bob.page.press('Ctrl+Shift+S')
  await bob.page.sees('Everything sent')
  await ann.page.sees('Get 1 save from Bob')

  writeAt(join(marsh.ann, 'birds.md'), "Ann's heron.\n")
  writeAt(join(marsh.ann, 'plan.txt'), 'Print in July, says Ann.\n')
  await paint(marsh.ann, 'cover.png', 'gold')
  const { page } = ann
  await page.sees('Save 3 files')
  // The same keys send and get. With unsaved changes getting is refused, and saving must also take
  // the refusal off the page.
  await page.press('Ctrl+Shift+S')
  await page.sees('Save first: you have unsaved changes')
  await page.press('Ctrl+s')
  await expect.poll(() => page.text()).not.toContain('Save first')
  await page.sees('Get 1 save from Bob')
  await page.press('Ctrl+Shift+S')
  await page.sees('In two versions')
  await page.sees('3 files')
  // Files in two versions are shown while the rest still comes. Then their save is here, and nothing waits to be got.
  await expect.poll(() => page.text()).not.toContain('Getting')
  // Asks the application itself and not the page. Ann has a single project, so index 0 is Marsh.
  const incoming = 'velloranAPI.vaultProjectsState().then(({ projects }) => projects[0].incoming)'
  expect(await page.run(incoming)).toEqual([])
  await isSound(page)

  // Each file is settled in its own way: birds.md takes Bob's version, cover.png keeps Ann's, and
  // plan.txt keeps both. The count falls from 3 to 2 to 1 on the way.
  await page.click('.file [title="birds.md"]')
  await page.click("Keep Bob's")
  await page.sees('2 files')
  // Tab comes to the list, though the chosen file is no longer in it.
  expect(await page.run(`document.querySelectorAll('.list .name[tabindex="0"]').length`)).toBe(1)
  await page.click('.file [title="cover.png"]')
  await shows(page, '.two .pic img', 2)
  await page.click('Keep yours')
  await page.sees('1 file')
  // The keyboard goes on at the next file in two versions, and then with the list.
  await expect.poll(() => focused(page)).toBe('plan.txt')
  await page.click('.file [title="plan.txt"]')
  await page.click('Keep both')
  await page.sees('Everything is saved.')
  await expect.poll(() => focused(page)).toBe('Everything is saved.')
  // Both had made a save of that number.
  await page.sees("Ann's save 4")
  await page.sees('Save 4\nBob')

  expect(readFileSync(join(marsh.ann, 'birds.md'), 'utf8')).toBe("Bob's heron.\n")
  // `gold` is 255, 215, 0, the colour Ann painted last; Bob's navy would show here if the wrong
  // side had been kept.
  expect(await colour(marsh.ann, 'cover.png')).toEqual([255, 215, 0])
  // Keeping both leaves a second file, whose name is not fixed here beyond its beginning. The
  // contents are sorted, so the order of the folder does not matter: "July" comes before "June",
  // as l comes before n.
  const plans = readdirSync(marsh.ann).filter(name => name.startsWith('plan'))
  expect(plans.map(name => readFileSync(join(marsh.ann, name), 'utf8')).sort()).toEqual([
    'Print in July, says Ann.\n',
    'Print in June, says Bob.\n',
  ])

  await page.click('Files')
  await page.click('.found [title="birds.md"]')
  await page.click('Only birds.md')
  // Each version once, also that which was set aside.
  const versions = `[...document.querySelectorAll('.strip button')].map(it => it.title)`
  // Number 4 stands twice, once for each person, since both saved on top of save 3. Above the
  // saves stands the file as it was last saved, which makes six entries.
  await expect
    .poll(() => page.run(versions))
    .toEqual(['as it was last saved', 'save 4, Ann', 'save 4, Bob', 'save 3, Ann', 'save 2, Ann', 'save 1, Ann'])
  // Hers of save 4 never stood there.
  await page.sees('Now beside save 3')
  // Back to the list of changes, where the next test looks for its buttons.
  await page.click('Changes')
})

test('chooses a version of a file that can only be in one, and goes on saving', async () => {
  // No record of two versions may hold such a name.
  const file = 'notes: today.md'
  // Waits for the words of each step before the next key, since a save must be finished before it
  // can be sent. It needs Bob to have no other unsaved file, or the count would not be 1.
  const bobSends = async (text: string) => {
    writeAt(join(marsh.bob, file), text)
    await bob.page.sees('Save 1 file')
    await bob.page.press('Ctrl+s')
    await bob.page.sees('Everything is saved.')
    await bob.page.press('Ctrl+Shift+S')
    await bob.page.sees('Everything sent')
  }
  const { page } = ann
  // Ann sends what she settled and Bob gets it, so both start from the same state and only the new
  // file can differ.
  await page.press('Ctrl+Shift+S')
  await page.sees('Everything sent')
  await bob.page.sees('Get ')
  await bob.page.press('Ctrl+Shift+S')
  await bob.page.sees('Everything sent')
  await bobSends('first\n')
  await page.sees('Get 1 save from Bob')
  await page.press('Ctrl+Shift+S')
  await page.sees('Everything sent')
  // Both have "first" by now and each changes it apart from the other. Ann saves hers before she
  // gets Bob's, which leads to the question of which version stays.
  await bobSends("Bob's\n")
  writeAt(join(marsh.ann, file), "Ann's\n")
  await page.sees('Save 1 file')
  await page.press('Ctrl+s')
  await page.sees('Get 1 save from Bob')
  await page.press('Ctrl+Shift+S')
  await page.sees('Which version stays?')
  await page.click('Keep yours')
  // No key is pressed in between: the choice alone finishes the getting and sends the result.
  await page.sees('Everything sent')
  await page.sees('Everything is saved.')
  expect(readFileSync(join(marsh.ann, file), 'utf8')).toBe("Ann's\n")
})

test('shows what came from the other one, where both have saved', async () => {
  const { page } = ann
  // Bob has to get Ann's choice first; otherwise his next send would meet her newer save.
  await bob.page.sees('Get ')
  await bob.page.press('Ctrl+Shift+S')
  await bob.page.sees('Everything sent')
  // Each adds a file of their own, so nothing is in two versions. Bob goes first and also sends,
  // while Ann only saves: when she presses the keys, she has a save of her own and one of his to
  // get.
  for (const [who, there] of [
    [bob, marsh.bob],
    [ann, marsh.ann],
  ] as const) {
    writeAt(join(there, `${who === bob ? 'bob' : 'ann'}.txt`), 'new\n')
    await who.page.sees('Save 1 file')
    await who.page.press('Ctrl+s')
    await who.page.sees('Everything is saved.')
    if (who === bob) await who.page.press('Ctrl+Shift+S')
  }
  await page.sees('Get 1 save from Bob')
  await page.click('Changes')
  await page.press('Ctrl+Shift+S')
  await page.sees('Here now: 1 save from Bob')
  // The titles are joined with commas, so plain "bob.txt" means that exactly one change is shown
  // and that Ann's own ann.txt is not among them.
  const shown = () => page.run(`[...document.querySelectorAll('.change')].map(it => it.title).join()`)
  await expect.poll(shown).toBe('bob.txt')
})

test('tags a file, and answers a question about it', async () => {
  const { page } = ann
  await page.click('Files')
  // Written but never saved, so the tag is refused. The file is removed again afterwards, or it
  // would count as a change in the tests that follow.
  writeFileSync(join(marsh.ann, 'sketch.md'), 'A sketch.\n')
  await page.click('sketch.md')
  await page.press('t')
  await page.click('Add a tag')
  await page.type('draft')
  await page.press('Enter')
  await page.sees('sketch.md is not there yet')
  rmSync(join(marsh.ann, 'sketch.md'))
  await page.click('birds.md')
  // A comma parts tags and capitals are lost: "Urgent, final" becomes "urgent" and "final", which
  // are taken off one by one below.
  for (const tag of ['to print', 'Urgent, final']) {
    await page.click('Add a tag')
    await page.type(tag)
    await page.press('Enter')
  }
  await page.sees('urgent')
  await page.click('Take to print off')
  await page.click('Take urgent off')
  await page.click('Take final off')
  await expect.poll(() => page.text()).not.toMatch(/to print|urgent|final/)
  await page.click('textarea')
  // The markup has to appear as typed, in both windows. If it were put into the page as HTML, the
  // text would lack the `<b>`.
  await page.type('Is <b>this</b> the last version?')
  await page.press('Ctrl+Enter')
  await page.sees('You ')
  await page.sees('Is <b>this</b> the last version?')

  const isNews = () => bob.page.run(`!!document.querySelector('.bar .news')`)
  await expect.poll(isNews).toBe(true)
  await bob.page.click('Talk')
  await bob.page.click('birds.md')
  await bob.page.sees('Is <b>this</b> the last version?')
  // Not polled: once the question is on Bob's screen, the mark must be gone.
  expect(await isNews()).toBe(false)
  // Bob leaves the conversation, so that the next message is not read the moment it comes and the
  // mark can return.
  await bob.page.click('Changes')
  await page.type('Please look.')
  await page.press('Ctrl+Enter')
  await expect.poll(isNews).toBe(true)
  // What is read beside the file is no news either.
  await bob.page.click('Files')
  await bob.page.click('.found [title="birds.md"]')
  await bob.page.press('t')
  await bob.page.sees('Please look.')
  await expect.poll(isNews).toBe(false)
})

test('shows the newest that was said, and what was said long ago when asked', async () => {
  const { page } = ann
  // The messages are awaited one by one, so day 60 is surely the newest. `JSON.stringify` turns
  // the path into a quoted literal that can stand in the script.
  await page.run(`(async () => {
    for (let day = 1; day <= 60; day++)
      await velloranAPI.vaultThreadWrite(${JSON.stringify(marsh.ann)}, { path: 'plan.txt' }, 'day ' + day, {})
  })()`)
  await page.click('Talk')
  await page.click('plan.txt')
  await page.sees('day 60')
  // Until the cloud has answered, all that is kept here is shown.
  await page.sees('Show earlier ones')
  // With the `m` flag `$` matches at the end of a line, so "day 10" to "day 19" do not count as
  // "day 1".
  expect(await page.text()).not.toMatch(/day 1$/m)
  await page.click('textarea')
  await page.type('the last')
  await page.press('Ctrl+Enter')
  // Allows a few pixels short of the end: with a height of 1000 and 400 in view, the end is at 600
  // and anything above 591 passes.
  const isInSight = `(list => list.scrollTop + list.clientHeight > list.scrollHeight - 9)(document.querySelector('.say'))`
  await expect
    .poll(() => page.run(`/the last/.test(document.querySelector('.say').innerText) && ${isInSight}`))
    .toBe(true)
  await page.click('Show earlier ones')
  await expect.poll(() => page.text()).toMatch(/day 1$/m)
  await page.click('[aria-label="Filter"]')
  await page.type('day 59')
  // The filter finds plan.txt by what was said about it. As `.` stops at a line break, the name
  // must fill a line of its own, with "day 59" in the line right below.
  await expect
    .poll(() => page.run(`document.querySelector('.list').innerText`))
    .toMatch(/^(?!The whole).*\n+plan.txt\n.*day 59/)
  await page.press('Escape')
})

test('what was said about a file that is deleted stands beside its last version', async () => {
  const { page } = ann
  // Calls one member of the application's interface for Ann's folder. `more` is pasted in as
  // source text, so strings in it need their own quotes.
  const asks = (member: string, more: string) =>
    page.run(`velloranAPI.${member}(${JSON.stringify(marsh.ann)}, ${more})`)
  writeAt(join(marsh.ann, 'old.txt'), 'A bittern.\n')
  await asks('vaultSaveNow', `'', { all: true }`)
  await asks('vaultPushNow', '{}')
  await asks('vaultThreadWrite', `{ path: 'old.txt' }, 'is it one?', {}`)
  rmSync(join(marsh.ann, 'old.txt'))
  await page.click('old.txt')
  await page.sees('gone since')
  await page.sees('A bittern.')
  // The deletion is shown first while it is unsaved and then once it is saved. Going to plan.txt
  // and back makes the page load old.txt anew in the second state.
  await asks('vaultSaveNow', `'', { all: true }`)
  await page.click('plan.txt')
  await page.click('old.txt')
  await page.sees('A bittern.')

  // Under its new name a file leads to what was said before, and the other way round.
  writeAt(join(marsh.ann, 'reed.txt'), 'By the ditch.\n')
  await asks('vaultSaveNow', `'', { all: true }`)
  await asks('vaultPushNow', '{}')
  await asks('vaultThreadWrite', `{ path: 'reed.txt' }, 'or a rush?', {}`)
  await page.click('reed.txt')
  renameSync(join(marsh.ann, 'reed.txt'), join(marsh.ann, 'rush.txt'))
  // The rename is noticed through this save; from then on the old name points to the new one and
  // the new one to what was said before.
  await asks('vaultSaveNow', `'', { all: true }`)
  await page.sees('reed.txt is called rush.txt now.')
  await page.click('Go to it')
  await page.click('What was said when it was reed.txt')
  await page.sees('or a rush?')
})

test('finds a file by the beginning of its tag, and one that only the cloud has', async () => {
  const { page } = ann
  const asks = (member: string, more: string) =>
    page.run(`velloranAPI.${member}(${JSON.stringify(marsh.ann)}, ${more})`)
  mkdirSync(join(marsh.ann, 'plates'))
  writeAt(join(marsh.ann, 'plates', 'otter.txt'), 'An otter.\n')
  await asks('vaultSaveNow', `'', { all: true }`)
  // Sent before the folder is taken out of view, because pruning removes it from Ann's disk and
  // the cloud's copy is the one left to find.
  await asks('vaultPushNow', '{}')
  await asks('vaultTagSet', `['birds.md'], ['to print'], [], {}`)
  await asks('vaultSparseSet', `'exclude', [{ path: 'plates', inView: false }], false, false`)
  await asks('vaultPruneOutOfView', 'true')
  expect(readdirSync(marsh.ann)).not.toContain('plates')
  await page.press('Ctrl+k')
  await page.type('to pr')
  await page.sees('birds.md')
  // Selects what stands in the search field, so that typing replaces it; otherwise the search
  // would be for "to protter".
  await page.run(`document.querySelector('.wanted').select()`)
  await page.type('otter')
  // What the first letters found goes again.
  await page.sees('1 file, 0 saves')
  await page.click('otter.txt')
  await page.sees('Get it here')
})

test('shows a menu of its own on a right click', async () => {
  const { page } = ann
  await page.click('.list .name')
  await page.sees('birds.md')
  const click = `dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))`
  // Words that were chosen elsewhere stay so.
  await page.run(`{
    const words = document.body.appendChild(document.createElement('output'))
    words.style.userSelect = 'text'
    getSelection().selectAllChildren(Object.assign(words, { textContent: 'chosen' }))
  }`)
  // `dispatchEvent` gives false when a listener has called `preventDefault`, which works only on
  // an event made `cancelable`. So false shows that the page puts its own menu in place of the
  // usual one.
  expect(await page.run(`document.querySelector('.card[title="birds.md"]').${click}`)).toBe(false)
  await expect.poll(() => page.run('document.activeElement.innerText')).toBe('Open')
  await page.press('Escape')
  await expect.poll(() => page.text()).not.toContain('Show in its folder')
})

test('says that the cloud is away, and soon after it is back that it is', async () => {
  const { page } = ann
  await page.click('Changes')
  await cloud.kill()
  // Sends the event that a return to the window would bring, without the window having to lose the
  // focus first.
  await page.run(`dispatchEvent(new Event('focus'))`)
  await page.sees('The cloud does not answer.')
  // The same words were said before.
  await page.click('Talk')
  await page.click('plan.txt')
  await page.click('textarea')
  await page.type('the last')
  await page.press('Ctrl+Enter')
  await page.sees('waits to be sent')
  await page.click('Add a tag')
  await page.type('misty')
  await page.press('Enter')
  await page.sees('Not sent yet: misty.')
  // Nothing is pressed after the cloud is back: the waiting tag has to go out by itself.
  await cloud.start()
  await expect.poll(() => page.text()).not.toContain('Not sent yet')
  await page.sees('misty')
  await page.click('Changes')
  await expect.poll(() => page.text()).not.toContain('The cloud does not answer.')

  writeFileSync(join(marsh.ann, 'late.txt'), 'late')
  await page.sees('Save 1 file')
  await page.press('Ctrl+s')
  await page.sees('Send 1 save')
  // Now the cloud can be reached but fails, which must read differently from a cloud that does not
  // answer.
  await cloud.rule({ status: 500 })
  await page.click('.sync')
  await page.sees('Your saves are kept here')
  await cloud.clear()
  // The words must go without a click once the cloud works again, and up to 30 seconds are allowed
  // for it.
  await expect.poll(() => page.text(), { timeout: 30_000 }).not.toContain('Your saves are kept here')

  // What was refused may go another way, or by itself.
  const send = () => page.run(`velloranAPI.vaultPushNow(${JSON.stringify(marsh.ann)})`)
  await send()
  await page.sees('Everything sent')
  writeFileSync(join(marsh.ann, 'late.txt'), 'later')
  await page.sees('Save 1 file')
  await page.press('Ctrl+s')
  await page.sees('Send 1 save')
  // Refused 99 times, so that attempts the application makes by itself do not get through before
  // the words are seen.
  await cloud.switches({ pushes: { times: 99, refuse: 'not now' } })
  await page.click('.sync')
  await page.sees('Not now')
  await cloud.clear()
  // Sent past the page's button; the page must still drop the refusal it was showing.
  await send()
  await expect.poll(() => page.text()).not.toContain('Not now')
})

/**
 * This and the helpers below stand after tests that use them, which works because tests run only
 * once the whole module is evaluated. Where the field is not there yet, `?.` gives undefined and a
 * poll simply tries again.
 */
const LINK = `document.querySelector('[aria-label="Link to the project"]')?.value`

/**
 * The text of the heading that has the focus, or false when the focus is on anything but an `h2`.
 */
const focused = (page: SeenPage) => page.run(`document.activeElement.matches('h2') && document.activeElement.innerText`)

const marked = (page: SeenPage, mark: string) =>
  page.run(`[...document.querySelectorAll('${mark}')].map(it => it.innerText)`)

/** Waits until so many pictures are drawn. */
const shows = (page: SeenPage, pictures: string, many: number) =>
  expect
    .poll(() => page.run(`[...document.querySelectorAll('${pictures}')].filter(it => it.naturalWidth > 0).length`))
    .toBe(many)

/**
 * Writes a picture of one plain colour, over the old one if there is one, and makes the folder
 * when it is missing.
 */
async function paint(root: string, path: string, background: string): Promise<void> {
  mkdirSync(root, { recursive: true })
  const create = { width: 300, height: 200, channels: 3 as const, background }
  writeFileSync(join(root, path), await sharp({ create }).png().toBuffer())
}

/**
 * Shrinks the picture to a single pixel and gives its channels. For a picture from `paint` that is
 * exactly its colour, as all pixels are alike.
 */
async function colour(root: string, path: string): Promise<number[]> {
  const { data } = await sharp(join(root, path)).resize(1, 1).raw().toBuffer({ resolveWithObject: true })
  return [...data]
}

// The folder was never saved, hence "0 saves": the search has to find it from the disk alone.
test('opens a folder that was found', async () => {
  const { page } = ann
  mkdirSync(join(marsh.ann, 'nests'))
  writeAt(join(marsh.ann, 'nests', 'egg.txt'), 'An egg.\n')
  await page.press('Ctrl+k')
  await page.run(`document.querySelector('.wanted').select()`)
  await page.type('nests')
  await page.sees('1 file, 0 saves')
  await page.click('nests')
  await page.sees('egg.txt')
})

// Stands last because it deletes the cloud's copy, which the other tests need. Sending afterwards
// does not quietly make a new copy; it asks first.
test('a copy that was deleted in the cloud can come back once the project is to be sent again', async () => {
  const { page } = ann
  await page.press('Ctrl+,')
  // What is read meanwhile moves the button.
  await page.sees('bob@example.com')
  await expect.poll(() => page.run(LINK)).toContain('/s/')
  await page.click('Delete it')
  await page.click('dialog .main')
  await page.sees('The copy in the cloud is deleted')
  await page.press('Escape')
  await page.click('.sync')
  await page.click('Bring it back')
  await page.sees('Everything sent')
})
