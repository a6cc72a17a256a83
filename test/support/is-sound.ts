import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect } from 'vitest'
import type { SeenPage } from './person-at-window.ts'

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
const SIZES: [number, number][] = [
  [1000, 717],
  [500, 600],
  [200, 600],
]

/** In both looks and three sizes nothing runs over, a screen reader has words for all, and the keyboard reaches all. */
export async function isSound(page: SeenPage): Promise<void> {
  const found: unknown[] = []
  for (const [width, height] of SIZES) {
    await page.size(width, height)
    for (const look of ['light', 'dark'] as const) {
      await page.picture(look)
      await expect.poll(() => page.run(`document.querySelectorAll('[aria-busy=true]').length`)).toBe(0)
      const faults = [await page.run(`(${runsOver})()`), await page.run(`${AXE};(${broken})()`)]
      // The keyboard goes the same way in both looks.
      if (look === 'light') faults.push(await unreached(page))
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
async function unreached(page: SeenPage): Promise<string[]> {
  const CLICKED = `[...document.querySelectorAll('button, input, select, textarea, a')].filter(it =>
    it.checkVisibility({ visibilityProperty: true }) && !it.disabled && it.tabIndex >= 0 && !it.matches('[type=radio]:not(:checked)'))`
  // What comes only while the keyboard is on its way is reached in the next size.
  await page.run(`document.activeElement?.blur(); window.reached = new Set(); void (window.there = ${CLICKED})`)
  const many = Number(await page.run('there.length'))
  // Tab comes to what scrolls, too, and once more to the heading where what had the focus was drawn anew.
  for (let at = 0; at < many + 10; at++) {
    await page.press('Tab')
    await page.run('reached.add(document.activeElement)')
  }
  return (await page.run(
    `${CLICKED}.filter(it => there.includes(it) && !reached.has(it)).map(it => 'not reached: ' + it.outerHTML.slice(0, 120))`,
  )) as string[]
}
