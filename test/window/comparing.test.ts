import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pushTo } from '../../src/vault/copy/moves/push-to-branch.ts'
import { saveNow } from '../../src/vault/copy/saves/asked-saves.ts'
import { pushNow } from '../../src/vault/copy/transfer/push-now.ts'
import { startVault } from '../../src/vault/start.ts'
import { projectClaim } from '../../src/vault/team/claims.ts'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { startCloud } from '../support/cloud.ts'
import { isSound } from '../support/is-sound.ts'
import { type SharedCopy, teamProject } from '../support/shared-project.ts'

const TIDES = `The moon pulls the sea. It does so twice a day.

The sluice opens at four.

No dogs in May.\u2028Nor in winter.
`

let ann: AtVelloran
let hers: SharedCopy
let his: SharedCopy

beforeAll(async () => {
  startVault()
  const files = { 'tides.md': TIDES, 'flyer.docx': 'PK\0' }
  const [bobs, anns] = await teamProject(await startCloud(), 'Marsh', files, 'Bob', 'Ann')
  hers = anns!
  his = bobs!
  const save = async (copy: SharedCopy, text: string) => {
    copy.write('tides.md', text)
    copy.write('flyer.docx', `PK\0${text}`)
    expect(await copy.does(root => saveNow(root))).toMatchObject({ ok: true, saved: true })
    expect(await copy.does(pushNow)).toMatchObject({ ok: true })
  }
  await save(his, TIDES.replace('The moon pulls', 'The sun pulls').replace('four', 'five').replace('May', 'spring'))
  await save(hers, TIDES.replace('twice', 'often').replace('four', 'six').replace('May', 'June').replace(/\n/g, '\r\n'))
  ann = await openVelloran(hers)
})
afterAll(() => ann.close())

test('two changes of a text become one, with a choice wherever both changed the same', async () => {
  const { page } = ann
  await page.sees('In two versions')
  await page.click('.file [title="flyer.docx"]')
  await page.sees('These two can’t be.')
  await page.click("Keep Bob's")
  await page.click('.file [title="tides.md"]')
  await page.click('.ways button:enabled:last-child')
  await page.sees('Next place, 2 left')
  await isSound(page)
  await page.press('1')
  await page.press('Escape')
  await page.sees("Keep Bob's")
  expect(hers.read('tides.md')).toContain('opens at six')
  await page.click('.ways button:enabled:last-child')
  // What was chosen is still so.
  await page.sees('Next place, 1 left')
  await page.press('3')
  await page.sees('Keep this text')
  await page.press('Enter')
  await page.sees('Everything is saved.')
  const both =
    'The sun pulls the sea. It does so often a day.\n\nThe sluice opens at five.\n\nNo dogs in spring.\nNo dogs in June.\u2028Nor in winter.\n'
  expect(hers.read('tides.md')).toBe(both.replace(/\n/g, '\r\n'))
})

test('whoever sees a file reads who else works on it, and finds the line that somebody began meanwhile', async () => {
  const { page } = ann
  expect(await his.does(root => projectClaim(root, 'tides.md'))).toMatchObject({ ok: true })
  his.write('terns.md', 'Terns fish.\n')
  expect(await his.does(root => pushTo(root, 'Proofread'))).toMatchObject({ ok: true })
  // She comes back to the window.
  await page.run(`void dispatchEvent(new Event('focus'))`)
  const menu = async () => {
    await page.click('Marsh: another project')
    const text = await page.text()
    await page.press('Escape')
    return text
  }
  await expect.poll(menu).toContain('Proofread')
  await page.press('Home')
  await page.click('.file [title="tides.md"]')
  await page.sees('Bob is on it until')
  await page.press('End')
})

test('in a narrow window, the files come from under the talk', async () => {
  const { page } = ann
  await page.size(500, 800)
  await page.press('t')
  await page.click('.talk textarea')
  await page.click('Files')
  await expect.poll(() => page.run(`document.querySelectorAll('.talk').length`)).toBe(0)
  await page.click('Changes')
  await page.size(1200, 860)
})

test('whoever goes back to before a file reads that it was not there, and has nothing to bring back', async () => {
  const { page } = ann
  writeFileSync(join(hers.root, 'new.md'), 'Gulls.\n')
  await page.click('.file [title="new.md"]')
  await page.sees('Gulls.')
  await page.press('ArrowLeft')
  await page.sees('new.md was not there in save')
  expect(await page.text()).not.toContain('Bring this back')
  await page.press('End')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
})

test('a PDF is compared page by page, at the first one that changed', async () => {
  const { page } = ann
  writeFileSync(join(hers.root, 'book.pdf'), pdfOf('Waders', 'Terns', 'Herons'))
  await page.sees('Save 1 file')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
  writeFileSync(join(hers.root, 'book.pdf'), pdfOf('Waders', 'Gulls', 'Herons'))
  await page.sees('Save 1 file')
  await page.press('Escape')
  const seenAtGlance = `[...document.querySelectorAll('.change .pair img')].map(it => it.src)`
  await expect.poll(() => page.run(`new Set(${seenAtGlance}).size`)).toBe(2)
  await page.click('.file [title="book.pdf"]')
  await page.sees('1 of 3 changed')
  const seen = () => page.run(`document.querySelectorAll('.paged img').length`)
  await expect.poll(seen).toBe(2)
  await isSound(page)

  // Where the file was new, nothing lies beside its pages.
  await page.press('ArrowLeft')
  await expect.poll(() => page.run(`document.querySelectorAll('.leaves [aria-label]').length`)).toBe(3)
  await expect.poll(seen).toBe(1)
  await page.press('End')
  await expect.poll(seen).toBe(2)
  // Until it is known which page changed, it is the first one that is left.
  await page.sees('1 of 3 changed')
  await page.press('PageDown')
  await expect.poll(() => page.run(`document.querySelector('.leaves [aria-current]').ariaLabel`)).toBe('Page 3')
  writeFileSync(join(hers.root, 'list.pdf'), pdfOf('Ruff', 'Knot', 'Dunlin'))
  await page.click('.file [title="list.pdf"]')
  await page.sees('page 1 of 3')
  writeFileSync(join(hers.root, 'empty.pdf'), pdfOf())
  await page.click('.file [title="empty.pdf"]')
  await page.sees('Its own program shows what is in it.')
  await page.click('.file [title="book.pdf"]')
  await page.sees('1 of 3 changed')

  await page.click('Bring this back')
  await page.sees('It is sent to everybody on the project at once')
  await page.click('Bring it back')
  await page.sees('book.pdf came back as it was in save')
  expect(hers.read('book.pdf')).toContain('Terns')
})

test("looking through the pictures of a folder keeps one's place, and the wheel enlarges them", async () => {
  const { page } = ann
  mkdirSync(join(hers.root, 'photos'))
  const picture = await sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()
  for (let number = 1; number <= 40; number++) writeFileSync(join(hers.root, 'photos', `${number}.png`), picture)
  await page.click('Files')
  await page.click('Filter')
  await page.type('tides')
  await expect.poll(() => page.run(`document.querySelectorAll('.found [title]').length`)).toBe(1)
  // It only empties the field.
  await page.press('Escape')
  await page.click('.found [title="photos"]')
  await page.sees('40 files')
  const top = () => page.run(`document.querySelector('.found').scrollTop`)
  await page.run(`document.querySelector('.found').scrollTop = 700`)
  await expect.poll(() => page.run(`!!document.querySelector('.found [title="20.png"]')`)).toBe(true)
  await page.run(`document.querySelector('.found [title="20.png"]').scrollIntoView({ block: 'center' })`)
  // The list hears of it before the next frame.
  await page.run('new Promise(requestAnimationFrame)')
  const left = await top()
  await page.click('.found [title="20.png"]')
  await page.press('ArrowDown')
  await expect.poll(() => page.run(`document.querySelector('.stage h2').innerText`)).toBe('21.png')

  const wide = () => page.run(`document.querySelector('.pic img').getBoundingClientRect().width`)
  await expect.poll(wide).toBeGreaterThan(200)
  const [before, zoom] = [Number(await wide()), await page.run('devicePixelRatio')]
  await page.wheel('.pic img', -400, 'Ctrl')
  await expect.poll(wide).toBeGreaterThan(2 * before)
  expect(await page.run('devicePixelRatio')).toBe(zoom)

  await page.press('Escape')
  await expect.poll(() => page.run(`document.querySelector('.found [aria-current]')?.title`)).toBe('21.png')
  expect(await top()).toBe(left)

  // The arrows lead on from there as the pictures lie, and Enter opens one.
  const focused = () => page.run(`document.activeElement.title`)
  await page.press('ArrowRight')
  await expect.poll(focused).toBe('22.png')
  const inRow = Number(
    await page.run(`getComputedStyle(document.querySelector('.found ul')).gridTemplateColumns.split(' ').length`),
  )
  await page.press('ArrowDown')
  await expect.poll(focused).toBe(`${22 + inRow}.png`)
  await page.press('Enter')
  await expect.poll(() => page.run(`document.querySelector('.stage h2').innerText`)).toBe(`${22 + inRow}.png`)
})

test('nothing that comes under the mouse is clicked unseen', async () => {
  const { page } = ann
  hers.write('birds/waders/curlew.txt', 'long bill')
  await page.click('Files')
  await page.press('Escape')
  await page.press('Escape')
  await page.click('.found [title="birds"]', 2)
  await page.sees('waders')
  expect(await page.run(`document.querySelector('.stage h2').innerText`)).toBe('birds')

  // A button may mean something else by the second click, as that which gets saves and then sends some.
  await page.run(`{
    const button = document.createElement('button')
    button.textContent = 'Get 2 saves'
    button.onclick = () => (button.textContent = button.textContent === 'Get 2 saves' ? 'Send 1 save' : 'Sent')
    document.querySelector('header').append(button)
  }`)
  await page.click('Get 2 saves', 2)
  await page.click('Send 1 save')
  await page.run(`[...document.querySelectorAll('header button')].at(-1).remove()`)

  // The mouse stays where it ticked a file, while one comes that belongs before it.
  await page.click('Changes')
  await page.press('Ctrl+s')
  await page.sees('Everything is saved.')
  hers.write('birds/heron.txt', 'grey')
  await page.click('[aria-label="Save birds/heron.txt"]')
  hers.write('birds/avocet.txt', 'black and white')
  const names = () => page.run(`[...document.querySelectorAll('.list [title^="birds/"]')].map(it => it.title)`)
  await expect.poll(names).toEqual(['birds/heron.txt', 'birds/avocet.txt'])
})

/** A page for each of the words, in letters that whoever shows it has to bring. */
function pdfOf(...words: string[]): Buffer {
  const kids = words.map((_, at) => `${2 * at + 4} 0 R`).join(' ')
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Kids[${kids}]/Count ${words.length}/MediaBox[0 0 200 300]/Resources<</Font<</F 3 0 R>>>>>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    ...words.flatMap((word, at) => {
      const text = `BT/F 24 Tf 20 250 Td(${word})Tj ET`
      return [
        `<</Type/Page/Parent 2 0 R/Contents ${2 * at + 5} 0 R>>`,
        `<</Length ${text.length}>>stream\n${text}\nendstream`,
      ]
    }),
  ]
  // Without a list of where they begin: readers find that by themselves.
  return Buffer.from(
    `%PDF-1.7\n${objects.map((it, at) => `${at + 1} 0 obj${it}\nendobj\n`).join('')}trailer\n<</Root 1 0 R>>`,
  )
}
