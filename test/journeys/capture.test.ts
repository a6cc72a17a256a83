/*
 * Draws a known pattern over two displays, has the page capture the screen, and compares the
 * result byte by byte with the left display. The application must close before the screen it is
 * shown on.
 */
import { afterAll, expect, test } from 'vitest'
import { Picture } from '../../src/desktop/picture.ts'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { newPerson } from '../support/person.ts'
import { type TestScreen, testScreen } from '../support/screen.ts'

const [WIDTH, HEIGHT] = [1920, 1080]
/** Another display stands to the right of the one that is captured. */
const BOTH = WIDTH + 480

let screen: TestScreen | undefined
let ann: AtVelloran | undefined
afterAll(async () => {
  await ann?.close()
  screen?.end()
})

test('the page captures the screen to the pixel, but only for somebody who just touched it', async () => {
  screen = await testScreen(BOTH, HEIGHT)
  // Gives neighbouring pixels different colours at full opacity, so a shifted or scaled picture
  // cannot match. Pixel 1 is 0xff2880e3, stored as e3 80 28 ff: blue, green, red, alpha.
  const words = Uint32Array.from({ length: BOTH * HEIGHT }, (_, i) => 0xff000000 | ((i * 2_654_435) & 0xffffff))
  const pixels = new Uint8Array(words.buffer)
  screen.put(pixels)
  process.env.DISPLAY = screen.name
  ann = await openVelloran(newPerson('ann'))
  const { page } = ann

  await page.run(`heard = []; velloranAPI.onColorsPreview(preview => heard.push(preview)); 0`)
  await page.run(`velloranAPI.setSettings({ captureQualityPreset: 'maximum' })`)
  expect(await page.run('velloranAPI.captureFullScreenForColors()')).toBeNull()
  // The key press is the touch that the refused call before it lacked.
  await page.press('Shift')
  const { full } = (await page.run('velloranAPI.captureFullScreenForColors()')) as { full: string }
  const picture = Picture.read(Buffer.from(full.split(',')[1]!, 'base64'))!
  const shown = Picture.fromBgra(pixels, BOTH, HEIGHT).crop(0, 0, WIDTH, HEIGHT)
  expect([picture.width, picture.height, Buffer.compare(picture.rgba, shown.rgba)]).toEqual([WIDTH, HEIGHT, 0])
  // Only the second call sent previews: first the blurred picture alone, then one with the full
  // picture.
  expect(await page.run('heard.map(({ full, blur }) => [full === null, blur.slice(0, 15)])')).toEqual([
    [true, 'data:image/jpeg'],
    [false, 'data:image/jpeg'],
  ])
})
