import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/at-velloran.ts'
import { startCloud } from '../support/cloud.ts'
import { member } from '../support/member.ts'
import type { SeenPage } from '../support/person-at-window.ts'

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
const SIZES: [number, number][] = [
  [1000, 717],
  [500, 600],
  [200, 600],
]

let ann: AtVelloran
let page: SeenPage

beforeAll(async () => {
  const person = member(await startCloud(), 'Ann')
  const root = join(person.home, 'Documents', 'Marsh')
  mkdirSync(join(root, 'chapters of the long book'), { recursive: true })
  writeFileSync(join(root, `${'a name without an end '.repeat(8)}.txt`), 'one\ntwo\n')
  writeFileSync(join(root, 'chapters of the long book', '<b>birds & co.md'), `# Birds\n\n${'w'.repeat(400)}\n`)
  ann = await openVelloran(person)
  page = ann.page
})
afterAll(() => ann.close())

test('the first start', async () => {
  await page.sees("Which folder's history do you want to keep?")
  await isSound()
})

test('a project with changes', async () => {
  await page.click('Keep its history')
  await ann.answer('Make a project', 'Make it a project')
  await page.sees('Everything is saved.')
  writeFileSync(
    join(ann.home, 'Documents', 'Marsh', 'chapters of the long book', '<b>birds & co.md'),
    '# Birds\n\nnew\n',
  )
  await page.sees('Save 1 file')
  await isSound()
  await page.click('.file .name')
  await page.sees('Only <b>birds & co.md')
  await page.press(' ')
  await page.sees('Save 0 files')
  await page.press(' ')
  await page.sees('Save 1 file')
  await isSound()
})

test('an earlier save', async () => {
  await page.press('Escape')
  await page.press('ArrowLeft')
  await page.sees('Bring all of it back')
  await isSound()
})

test.each(['Files', 'Talk'])('%s', async tab => {
  await page.click(tab)
  await isSound()
})

test('search', async () => {
  await page.press('Ctrl+k')
  await page.type('zzz')
  await page.sees('Nothing here is called “zzz”.')
  await isSound()
  await page.press('Escape')
})

test.each([
  'Sending and people',
  'Files on this computer',
  'Never saved',
  'Name and place',
  'You',
  'Look',
  'Downloads and space',
  'AI agents',
  'Updates',
])('the settings: %s', async part => {
  await page.press('Ctrl+,')
  await page.click(part)
  await isSound()
})

test('all projects', async () => {
  await page.press('Ctrl+p')
  await page.sees('Add a folder')
  await isSound()
})

/** In both looks and three sizes nothing runs over, a screen reader has words for all, and the keyboard reaches all. */
async function isSound(): Promise<void> {
  const found: unknown[] = []
  for (const [width, height] of SIZES) {
    await page.size(width, height)
    for (const look of ['light', 'dark'] as const) {
      await page.picture(look)
      await expect.poll(() => page.run(`document.querySelectorAll('[aria-busy=true]').length`)).toBe(0)
      const faults = [await page.run(`(${runsOver})()`), await page.run(`${AXE};(${broken})()`)]
      // The keyboard goes the same way in both looks.
      if (look === 'light') faults.push(await unreached())
      found.push(...faults.flat().map(fault => `${width} ${look}: ${fault}`))
    }
  }
  await page.size(...SIZES[0]!)
  expect(found).toEqual([])
}

const runsOver = `() => [...document.querySelectorAll('body *')]
  .filter(it => {
    const { left, right, width } = it.getBoundingClientRect()
    const isCut = it.parentElement.closest('.cut, .scroll, .strip, nav, svg, .hide, article, dialog')
    return width > 0 && !isCut && (left < -1 || right > innerWidth + 1)
  })
  .map(it => 'runs over: ' + it.outerHTML.slice(0, 120))`

const broken = `async () => (await axe.run(document, { resultTypes: ['violations'] })).violations
  .flatMap(({ id, nodes }) => nodes.map(({ html }) => id + ': ' + html.slice(0, 160)))`

/** What one can click and Tab does not come to. In a list it comes to one row, and the arrows to the others. */
async function unreached(): Promise<string[]> {
  const CLICKED = `[...document.querySelectorAll('button, input, select, textarea, a')].filter(it =>
    it.checkVisibility({ visibilityProperty: true }) && !it.disabled && it.tabIndex >= 0 && !it.matches('[type=radio]:not(:checked)'))`
  await page.run(`document.activeElement?.blur(); window.reached = new Set()`)
  const many = Number(await page.run(`${CLICKED}.length`))
  for (let at = 0; at < many + 3; at++) {
    await page.press('Tab')
    await page.run('reached.add(document.activeElement)')
  }
  return (await page.run(
    `${CLICKED}.filter(it => !reached.has(it)).map(it => 'not reached: ' + it.outerHTML.slice(0, 120))`,
  )) as string[]
}
