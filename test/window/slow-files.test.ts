import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { newPerson } from '../support/person.ts'

let ann: AtVelloran
afterAll(() => ann.close())

/** Each group shows the one before it ten times: a browser draws a billion squares. */
const groups = Array.from({ length: 9 }, (_, n) => `<g id="g${n + 1}">${`<use href="#g${n}"/>`.repeat(10)}</g>`)
const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" width="99" height="99"><defs>
  <g id="g0"><rect width="1" height="1"/></g>${groups.join('')}</defs><use href="#g9"/></svg>`

/** A second of it. */
const SILENCE = Buffer.concat([
  Buffer.from(
    Uint32Array.of(0x46464952, 8036, 0x45564157, 0x20746d66, 16, 0x10001, 8000, 8000, 0x80001, 0x61746164, 8000).buffer,
  ),
  Buffer.alloc(8000, 128),
])

test('a file that takes a browser for ever does not take the window with it', async () => {
  ann = await openVelloran(newPerson('ann'))
  const { page } = ann
  await page.sees('history')
  const { path } = (await page.run(`velloranAPI.vaultCreateProject('Plans', '')`)) as { path: string }
  writeFileSync(join(path, 'drawing.svg'), DRAWING)
  writeFileSync(join(path, 'broken.png'), '\x89PNG\r\n\x1a\n\0', 'latin1')
  writeFileSync(join(path, 'line.txt'), 'x'.repeat(4_000_000))
  writeFileSync(join(path, 'silence.wav'), SILENCE)
  writeFileSync(join(path, 'shell.txt'), Buffer.from('\ufeffas PowerShell writes', 'utf16le'))
  // The first save of a new project may or may not have them, and an unsaved file is shown in another way.
  await page.run(`velloranAPI.vaultSaveNow(${JSON.stringify(path)})`)
  await page.run(
    `location.hash = encodeURIComponent(JSON.stringify({ screen: 'files', project: ${JSON.stringify(path)} }))`,
  )
  await page.reload()
  const open = async (name: string) => {
    await page.click('Files')
    await page.click(name)
  }
  await open('line.txt')
  await expect.poll(() => page.run(`document.querySelector('.doc')?.textContent.length`)).toBe(4_000_000)
  await open('shell.txt')
  await expect.poll(() => page.run(`document.querySelector('.doc')?.textContent`)).toBe('as PowerShell writes')
  await open('broken.png')
  await page.sees('Its own program shows what is in it.')
  await open('silence.wav')
  await expect.poll(() => page.run(`document.querySelector('video')?.duration`)).toBe(1)
  await open('drawing.svg')
  // No picture of it can be had: its text stands there.
  const beginning = () => page.run(`document.querySelector('.doc')?.textContent.slice(0, 4)`)
  await expect.poll(beginning, { timeout: 120_000 }).toBe('<svg')
})
