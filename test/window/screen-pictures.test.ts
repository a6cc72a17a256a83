/*
 * Captures a made-up screen in two ways: through the button that puts a picture into the folder
 * shown, and through the call that the page itself may make. Each test starts its own screen,
 * fills it with known pixels and names it in DISPLAY before opening the window, because the window
 * takes over that environment when it starts. What comes back is then compared with the pixels put
 * in, loosely for a JPEG and byte for byte at the highest quality.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, expect, test } from 'vitest'
import { Picture } from '../../src/desktop/picture.ts'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { writeAt } from '../support/folder-with.ts'
import { isSound } from '../support/is-sound.ts'
import { newPerson } from '../support/person.ts'
import { type TestScreen, testScreen } from '../support/screen.ts'

const [WIDTH, HEIGHT] = [1920, 1080]
/** Another display may stand to the right of the one that is captured. */
const BOTH = WIDTH + 480

let screen: TestScreen | undefined
let ann: AtVelloran | undefined
// The window closes before the screen it is drawn on ends. The question marks cover a test that
// failed before it had either.
afterEach(async () => {
  await ann?.close()
  screen?.end()
})

test('a picture of the screen becomes a file of the folder shown, and a click on it copies that colour', async () => {
  screen = await testScreen(WIDTH, HEIGHT)
  // Each word is one pixel. In little-endian memory its bytes lie as 82, 5f, 0b, ff, that is blue,
  // green, red and alpha, so the colour is #0b5f82.
  screen.put(new Uint8Array(new Uint32Array(WIDTH * HEIGHT).fill(0xff_0b_5f_82).buffer))
  process.env.DISPLAY = screen.name
  const person = newPerson('Ann')
  const marsh = join(person.home, 'Documents', 'Marsh')
  writeAt(join(marsh, 'plates', 'list.txt'), 'None yet.\n')
  ann = await openVelloran(person)
  const { page } = ann
  await ann.keepHistory()

  await page.click('Files')
  await page.click('.list .name[title="plates"], .list li:nth-child(2) .name')
  await page.click('More')
  await page.click('Picture of the whole screen')
  await page.sees('Put it there')
  // Nobody clicks before the window is back, with the whole picture.
  const isBack = `!document.hidden && document.querySelector('.screen img').naturalWidth`
  // The expression is false while the page is hidden and 0 until the image has loaded, so only a
  // visible page with the full width ends the wait.
  await expect.poll(() => page.run(isBack)).toBe(WIDTH)
  await page.click('.screen button')
  // A JPEG is true to the eye, not to the last bit.
  await page.sees('copied')
  const colour = /#\w{6}/.exec(await page.text())![0]
  // The first digit of each channel is fixed and the second is free: #0b5f82 passes, and so does
  // #0c5e83.
  expect(colour).toMatch(/^#0.5.8.$/)

  await isSound(page)
  await page.size(600, 600)
  await page.click('.foot [aria-haspopup]')
  await expect.poll(() => page.run('document.activeElement.innerText')).toBe('Marsh')
  await page.press('Escape')

  await page.click('Name')
  await page.press('Ctrl+a')
  // The slash cannot stand in a file name and becomes a hyphen, and the ending follows the real
  // format, so .png turns into .jpg.
  await page.type('Sea 3/4.png')
  await page.click('Put it there')
  await page.sees('Sea 3-4.jpg')
  expect(readdirSync(join(marsh, 'plates'))).toContain('Sea 3-4.jpg')
  const { width, height } = await sharp(readFileSync(join(marsh, 'plates', 'Sea 3-4.jpg'))).metadata()
  expect([width, height]).toEqual([WIDTH, HEIGHT])
})

test('the page captures the screen to the pixel, but only for somebody who just touched it', async () => {
  screen = await testScreen(BOTH, HEIGHT)
  // The multiplier sets neighbouring pixels far apart, so a picture shifted by one would not
  // compare equal. Pixel 1, for example, is 0xff2880e3.
  const words = Uint32Array.from({ length: BOTH * HEIGHT }, (_, i) => 0xff000000 | ((i * 2_654_435) & 0xffffff))
  const pixels = new Uint8Array(words.buffer)
  screen.put(pixels)
  process.env.DISPLAY = screen.name
  ann = await openVelloran(newPerson('ann'))
  const { page } = ann

  await page.run(`heard = []; velloranAPI.onColorsPreview(preview => heard.push(preview)); 0`)
  await page.run(`velloranAPI.setSettings({ captureQualityPreset: 'maximum' })`)
  expect(await page.run('velloranAPI.captureFullScreenForColors()')).toBeNull()
  await page.press('Shift')
  const { full } = (await page.run('velloranAPI.captureFullScreenForColors()')) as { full: string }
  const picture = Picture.read(Buffer.from(full.split(',')[1]!, 'base64'))!
  // Of the 2400 columns only the left 1920 belong to the captured display, so the rest is cut off
  // before comparing.
  const shown = Picture.fromBgra(pixels, BOTH, HEIGHT).crop(0, 0, WIDTH, HEIGHT)
  expect([picture.width, picture.height, Buffer.compare(picture.rgba, shown.rgba)]).toEqual([WIDTH, HEIGHT, 0])
  // Two previews are due in this order: one with only the blurred picture, then one that has the
  // full picture as well.
  expect(await page.run('heard.map(({ full, blur }) => [full === null, blur.slice(0, 15)])')).toEqual([
    [true, 'data:image/jpeg'],
    [false, 'data:image/jpeg'],
  ])
})
