import { afterAll, expect, test } from 'vitest'
import { Picture } from '../../src/desktop/picture.ts'
import { newPerson } from '../support/person.ts'
import { testScreen } from '../support/screen.ts'
import { openVelloran } from '../support/velloran.ts'

const [WIDTH, HEIGHT] = [1920, 1080]

test('the page captures the screen to the pixel, but only for somebody who just touched it', async () => {
  const screen = await testScreen(WIDTH, HEIGHT)
  afterAll(screen.end)
  const words = Uint32Array.from({ length: WIDTH * HEIGHT }, (_, i) => 0xff000000 | ((i * 2_654_435) & 0xffffff))
  const pixels = new Uint8Array(words.buffer)
  screen.put(pixels)
  process.env.DISPLAY = screen.name
  const { page, close } = await openVelloran(newPerson('ann'))
  afterAll(close)

  await page.run(`heard = []; velloranAPI.onColorsPreview(preview => heard.push(preview)); 0`)
  await page.run(`velloranAPI.setSettings({ captureQualityPreset: 'maximum' })`)
  expect(await page.run('velloranAPI.captureFullScreenForColors()')).toBeNull()
  await page.press('Shift')
  const { full } = (await page.run('velloranAPI.captureFullScreenForColors()')) as { full: string }
  const picture = Picture.read(Buffer.from(full.split(',')[1]!, 'base64'))!
  expect([picture.width, picture.height, Buffer.compare(picture.bgra(), pixels)]).toEqual([WIDTH, HEIGHT, 0])
  expect(await page.run('heard.map(({ full, blur }) => [full === null, blur.slice(0, 15)])')).toEqual([
    [true, 'data:image/jpeg'],
    [false, 'data:image/jpeg'],
  ])
})
