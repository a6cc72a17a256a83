/*
 * Runs the snip end to end on a test screen: a known pattern is put on it or in a fake native
 * screen, a simulated person drags in the overlay, and the crop is compared byte by byte. All
 * tests share one desktop, person and screen, started in that order of need by `beforeAll`. `snip`
 * leaves the overlay's page in `page`, which `afterEach` waits to see gone before the next test.
 * The last two tests open the overlay page by themselves, without a capture around it.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { nativeScreen } from '../../test/support/native-screen.ts'
import { type PersonAtWindow, type Place, personAtWindow, type SeenPage } from '../../test/support/person-at-window.ts'
import { type TestScreen, testScreen } from '../../test/support/screen.ts'
import { testDesktop } from '../../test/support/test-desktop.ts'
import { pictureAddress } from '../base/data-address.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { Picture } from '../desktop/picture.ts'
import { cropBgra8 } from '../hdr-capture/picture-quality.ts'
import { isHdrCaptureAvailable, resetForTests } from '../hdr-capture/screen-duplication.ts'
import { captureScreenRegion, snipPage } from './part-of-screen.ts'

const [WIDTH, HEIGHT] = [1920, 1080]

let desktop: Desktop
let person: PersonAtWindow
let screen: TestScreen
let close: () => Promise<void>
beforeAll(async () => {
  screen = await testScreen(WIDTH, HEIGHT)
  // Stands before the desktop is opened, as an X program finds its screen by this variable.
  vi.stubEnv('DISPLAY', screen.name)
  const opened = await testDesktop()
  desktop = opened.desktop
  close = opened.close
  person = await personAtWindow(opened.folder)
})
afterAll(async () => {
  // If `beforeAll` fails midway, what it had not yet made is undefined here, hence each `?.`.
  person?.leave()
  await close?.()
  screen?.end()
})
let page: SeenPage
afterEach(async () => {
  resetForTests()
  await page.gone()
})

/** Every pixel is another one than its neighbours. */
function pattern(width: number, height: number): Uint8Array {
  const words = new Uint32Array(width * height)
  // The factor is odd, so the low 24 bits repeat only after 16,777,216 pixels, more than the
  // 4,665,600 of the largest picture here. A crop that is off by one pixel can't match by chance.
  // The top byte is an opaque alpha.
  for (let i = 0; i < words.length; i++) words[i] = 0xff000000 | ((i * 2_654_435) & 0xffffff)
  return new Uint8Array(words.buffer)
}

/** Starts a snip, and answers its overlay once it fills the screen. */
async function snip() {
  const blurs: string[] = []
  const taken = captureScreenRegion({ ...desktop, preset: () => 'maximum' }, blur => blurs.push(blur))
  page = await person.window('data:text/html;')
  // The page sends its `innerWidth` along with the area, so a drag before it has its full size
  // would be mapped to other pixels.
  await expect.poll(() => page.run('innerWidth')).toBe(WIDTH)
  // `taken` settles only after the person acts. Returned bare from an async function it would be
  // awaited, and no test would get to its drag.
  return { taken, blurs }
}
const pixelsOf = (address: string) => Picture.read(Buffer.from(address.split(',')[1]!, 'base64'))!

test.each<[how: string, from: Place, to: Place]>([
  ['down', { x: 300, y: 200 }, { x: 701, y: 433 }],
  ['up', { x: 701, y: 433 }, { x: 300, y: 200 }],
])('what is dragged over from corner to corner, %s, is captured to the pixel', async (_how, from, to) => {
  const pixels = pattern(WIDTH, HEIGHT)
  screen.put(pixels)
  const { taken, blurs } = await snip()
  // The first snip is still open, so this one ends at once and never gets to its preset.
  expect(await captureScreenRegion({ ...desktop, preset: () => '' }, () => {})).toBeNull()
  await page.drag(from, to)
  const { full, blur } = (await taken)!
  // 701 - 300 = 401 and 433 - 200 = 233, whichever corner the drag starts from.
  const wanted = cropBgra8({ pixels, width: WIDTH, height: HEIGHT }, { x: 300, y: 200, width: 401, height: 233 })
  const picture = pixelsOf(full!)
  expect([picture.width, picture.height]).toEqual([401, 233])
  expect(Buffer.compare(picture.bgra(), wanted.pixels)).toBe(0)
  expect(blurs).toEqual([blur])
  expect(desktop.windows()).toEqual([])
})

test('a part of a screen with smaller pixels has all of them', async () => {
  const [width, height] = [WIDTH * 1.5, HEIGHT * 1.5]
  const pixels = pattern(width, height)
  const native = nativeScreen({ width, height, rowPitch: width * 4, bytes: pixels })
  // Called for its effect: the capture now reads the 2880 × 1620 pixels, while the page stays 1920
  // wide.
  isHdrCaptureAvailable('win32', () => native.ffi)
  const { taken } = await snip()
  await page.drag({ x: 101, y: 101 }, { x: 200, y: 200 })
  const picture = pixelsOf((await taken)!.full!)
  // Edges are rounded, not sizes: 101 × 1.5 = 151.5 becomes 152, 200 × 1.5 is 300, and 300 - 152 =
  // 148. Rounding the size, 99 × 1.5 = 148.5, would give 149.
  const wanted = cropBgra8({ pixels, width, height }, { x: 152, y: 152, width: 148, height: 148 })
  expect([picture.width, picture.height, Buffer.compare(picture.bgra(), wanted.pixels)]).toEqual([148, 148, 0])
})

// Each act is a function because `page` is set only once `snip` has run. The narrow drag is 3
// wide, and 4 is the least that counts, however high it is.
test.each<[what: string, act: () => Promise<unknown>]>([
  ['Escape', () => page.press('Escape')],
  ['a drag too narrow to be meant', () => page.drag({ x: 10, y: 10 }, { x: 13, y: 110 })],
  ['closing the overlay', () => page.close()],
])('%s captures nothing', async (_what, act) => {
  const { taken } = await snip()
  await act()
  expect(await taken).toBeNull()
  expect(desktop.windows()).toEqual([])
})

test('without a screen to see there is no overlay either', async () => {
  vi.stubEnv('DISPLAY', ':none')
  expect(await captureScreenRegion({ ...desktop, preset: () => '' }, () => {})).toBeNull()
  vi.stubEnv('DISPLAY', screen.name)
  expect(desktop.windows()).toEqual([])
})

test('the overlay has its picture before it is seen', async () => {
  const overlay = desktop.openWindow({ bounds: { width: WIDTH, height: HEIGHT }, look: 'overlay', shown: false })
  await overlay.page.load(snipPage())
  // A window manager hides it until then, and no browser decodes what nobody sees. There is none here.
  await overlay.page.run('eval', 'HTMLImageElement.prototype.decode = () => new Promise(() => {}); 0')
  // Finishing is the whole check: if painting waited for `decode`, this would hang until the test
  // times out.
  await overlay.page.run('__paintBg', pictureAddress('png', Picture.fromBgra(pattern(1, 1), 1, 1).png()), 1, 1)
  overlay.act('destroy')
}, 20_000)

test('the size that is told is the one on the screen, however large pages are drawn', async () => {
  const overlay = desktop.openWindow({ bounds: { width: WIDTH, height: HEIGHT }, look: 'overlay', shown: true })
  await overlay.page.load(snipPage())
  overlay.page.zoom = 1.25
  page = await person.window('data:text/html;')
  await expect.poll(() => page.run('innerWidth / outerWidth')).toBe(0.8)
  // At a zoom of 1.25 the 160 × 80 page pixels of this drag are 200 × 100 on the screen. Nothing
  // here listens for the title, so the overlay stays open and its size can be read.
  await page.drag({ x: 80, y: 80 }, { x: 240, y: 160 })
  await page.sees('200 × 100')
  overlay.act('destroy')
}, 20_000)
