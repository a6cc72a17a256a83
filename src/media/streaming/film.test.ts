// A film in a page, in a real browser.
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { testDesktop } from '../../../test/support/test-desktop.ts'
import { fileAddress, serveMediaTo } from './media-server.ts'

const film = join(tempFolder('film'), 'film.webm')
let open: Awaited<ReturnType<typeof testDesktop>>
beforeAll(async () => {
  // Red for ten seconds, then blue.
  const scene = (colour: string) => `color=${colour}:size=64x48:rate=10:duration=10`
  const graph = `av://lavfi:${scene('red')}[a];${scene('blue')}[b];[a][b]concat`
  execFileSync('mpv', ['--no-config', '--msg-level=all=no', graph, `--o=${film}`, '--ovc=libvpx'])
  open = await testDesktop()
  // Until this call the media server allows only the origin `null`, and the page's `crossorigin`
  // video would fail to load.
  serveMediaTo(open.desktop.facts.appOrigin!)
})
afterAll(() => open.close())

test('a page plays a file, goes to any place in it, and may draw what it shows', async () => {
  const { channels, serveApp, openWindow } = open.desktop
  channels.guard(() => undefined)
  // Without `crossorigin` the film would taint the canvas, and `getImageData` would throw.
  serveApp(() => new Response('<video crossorigin muted></video>', { headers: { 'content-type': 'text/html' } }))
  const { page } = openWindow({ bounds: { width: 400, height: 300 }, look: 'plain', shown: true })
  await page.load('app://local/')
  await page.run('eval', `document.querySelector('video').src = ${JSON.stringify(await fileAddress(film))}`)
  // Forward, back and forward again: neighbouring places differ in colour, so a frame left from
  // the last seek can't pass for the new one.
  for (const [place, colour] of [
    [15, 'blue'],
    [5, 'red'],
    [18, 'blue'],
  ]) {
    await page.run('eval', `document.querySelector('video').currentTime = ${place}`)
    // Setting `currentTime` only starts a seek, so the colour is asked for until the new frame
    // shows.
    await expect.poll(() => page.run('eval', COLOUR)).toBe(colour)
  }
})

/**
 * The canvas holds just the film's top left pixel. With no frame yet it stays transparent black,
 * red equals blue, and the answer is 'nothing'. Comparing the two channels also tolerates colours
 * shifted by lossy encoding.
 */
const COLOUR = `(() => {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d')
  canvas.drawImage(document.querySelector('video'), 0, 0)
  const [red, , blue] = canvas.getImageData(0, 0, 1, 1).data
  return red === blue ? 'nothing' : red > blue ? 'red' : 'blue'
})()`
