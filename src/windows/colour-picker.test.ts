/*
 * Runs the picker in a window of the test desktop, with pretended Windows calls in place of the
 * screen. Tests move the pretended cursor, wait until the page shows the colour under it, and then
 * act as a person would with mouse or keys. The pretended calls must be in place before a pick
 * starts, and are forgotten before each test.
 */
import koffi from 'koffi'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { type PersonAtWindow, personAtWindow, type SeenPage } from '../../test/support/person-at-window.ts'
import { testDesktop } from '../../test/support/test-desktop.ts'
import type { Desktop } from '../desktop/desktop.ts'
import type { Ffi } from '../hdr-capture/com.ts'
import { resetForTests as forgetCalls, initGdiBindings } from '../hdr-capture/screen-colours.ts'
import { isHdrCaptureAvailable, resetForTests } from '../hdr-capture/screen-duplication.ts'
import { pickColorLive } from './colour-picker.ts'

let desktop: Desktop
let person: PersonAtWindow
let close: () => Promise<void>
beforeAll(async () => {
  const opened = await testDesktop()
  desktop = opened.desktop
  close = opened.close
  person = await personAtWindow(opened.folder)
})
afterAll(async () => {
  person?.leave()
  await close?.()
})
beforeEach(() => {
  resetForTests()
  forgetCalls()
})
let page: SeenPage
afterEach(() => page.gone())

/** Left of 100 the screen is red, right of it nearly white, and it has a dot of blue at 50, 50. */
const colourAt = (x: number, y: number) => (x === 50 && y === 50 ? 0x0000ff : x < 100 ? 0xff0000 : 0xfffffe)

/** What Windows draws and lets be read, with a count of what was not given back. */
function pretendedScreen() {
  const open = new Set<number>()
  const squares = new Map<number, { x: number; y: number }>()
  const cursor = { x: 50, y: 50 }
  let last = 0
  let selected = 1
  const make = () => {
    open.add(++last)
    return last
  }
  const drop = (handle: number) => open.delete(handle)
  const functions: Record<string, (...values: never[]) => unknown> = {
    GetDC: make,
    CreateCompatibleDC: make,
    CreateCompatibleBitmap: make,
    ReleaseDC: (_window: number, handle: number) => drop(handle),
    DeleteDC: drop,
    DeleteObject: drop,
    SetWindowDisplayAffinity: () => false,
    // The inner write puts x at offset 0 and returns 4, which is where y then goes; the 8 returned
    // at last is truthy.
    GetCursorPos: (point: Buffer) => point.writeInt32LE(cursor.y, point.writeInt32LE(cursor.x)),
    // Hands back the bitmap selected before, as Windows does, so that the caller can put it back.
    SelectObject(_context: number, bitmap: number) {
      const before = selected
      selected = bitmap
      return before
    },
    // The seventh and eighth values are the corner copied from. They are kept under the selected
    // bitmap, so GetDIBits can later work out that square's colours without pixels being stored.
    BitBlt: (...[, , , , , , x, y]: number[]) => squares.set(selected, { x: x!, y: y! }),
    GetDIBits(_context: number, bitmap: number, _first: number, side: number, bits: Buffer) {
      const { x, y } = squares.get(bitmap)!
      for (let i = 0; i < side * side; i++)
        bits.writeUInt32LE(colourAt(x + (i % side), y + Math.floor(i / side)), i * 4)
    },
  }
  // Finds the function by the word before the first parenthesis of its declaration.
  const load = () => ({ func: (declaration: string) => functions[/(\w+)\(/.exec(declaration)![1]!]! })
  isHdrCaptureAvailable('win32', () => ({ ...koffi, load }) as unknown as Ffi)
  return { cursor, open }
}

async function pick(): Promise<{ picked: Promise<string | null>; colours(): Promise<string[]> }> {
  const picked = pickColorLive(desktop)
  page = await person.window('data:text/html;')
  // The cursor starts on the blue dot, so this waits for the first look at the screen.
  await page.sees('#0000FF')
  const colours = async () =>
    (await page.run(`[...document.querySelectorAll('button')].map(it => it.title)`)) as string[]
  return { picked, colours }
}

test('a click takes the colour at the pointer, and all that Windows lent is given back', async () => {
  const screen = pretendedScreen()
  const { picked } = await pick()
  await page.sees('rgb(0, 0, 255)')
  screen.cursor.x = 300
  await page.sees('#FFFFFE')
  await page.click('small')
  expect(await picked).toBe('#fffffe')
  expect([screen.open.size, desktop.windows()]).toEqual([0, []])
})

test('a right click shows the colours around, of which one can be taken', async () => {
  const screen = pretendedScreen()
  const { picked, colours } = await pick()
  // Columns 98 and 99 are still red, so red has the larger share and stands first.
  screen.cursor.x = 98
  const rightClick = `dispatchEvent(new MouseEvent('contextmenu', { clientX: 400, clientY: 300 }))`
  await page.run(rightClick)
  await expect.poll(colours).toEqual(['#FF0000, 58.0%', '#FFFFFE, 42.0%'])
  // The first Escape closes the palette and leaves the pick running, so a second right click can
  // open it again.
  await page.press('Escape')
  expect(await colours()).toEqual([])
  await page.run(rightClick)
  await expect.poll(colours).toHaveLength(2)
  // The swatch takes the colour; a press on the percentage beside it would just close the palette.
  await page.click('button:last-child i')
  expect(await picked).toBe('#fffffe')
})

test('Escape takes none, and without Windows there is nothing to pick', async () => {
  pretendedScreen()
  const { picked } = await pick()
  await page.press('Escape')
  expect(await picked).toBeNull()
  resetForTests()
  forgetCalls()
  expect([initGdiBindings(), await pickColorLive(desktop)]).toEqual([false, null])
})
