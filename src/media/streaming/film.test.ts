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
  serveMediaTo(open.desktop.facts.appOrigin!)
})
afterAll(() => open.close())

test('a page plays a file, goes to any place in it, and may draw what it shows', async () => {
  const { channels, serveApp, openWindow } = open.desktop
  channels.guard(() => undefined)
  serveApp(() => new Response('<video crossorigin muted></video>', { headers: { 'content-type': 'text/html' } }))
  const { page } = openWindow({ bounds: { width: 400, height: 300 }, look: 'plain', shown: true })
  await page.load('app://local/')
  const shown = await page.run(
    'eval',
    `(async () => {
      const film = document.querySelector('video')
      const canvas = new OffscreenCanvas(1, 1).getContext('2d')
      const colours = []
      film.src = ${JSON.stringify(await fileAddress(film))}
      // A frame is there to be drawn only a moment after the place was found.
      const frameOf = place => new Promise((there, failed) => {
        film.onerror = () => failed(film.error)
        const look = (_now, { mediaTime }) =>
          Math.abs(mediaTime - place) < 0.5 ? there() : film.requestVideoFrameCallback(look)
        film.requestVideoFrameCallback(look)
        film.currentTime = place
      })
      for (const place of [15, 5, 18]) {
        await frameOf(place)
        canvas.drawImage(film, 0, 0)
        const [red, , blue] = canvas.getImageData(0, 0, 1, 1).data
        colours.push(red > blue ? 'red' : 'blue')
      }
      return colours
    })()`,
  )
  expect(shown).toEqual(['blue', 'red', 'blue'])
})
