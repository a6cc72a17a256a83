/*
 * Checks over real HTTP what the media handlers' addresses deliver: a file on this computer, a
 * film that lies only in the cloud, and a file as an older save has it. A test cloud and a hosted
 * project are set up once; before each test the cloud's log of requests is emptied and it is told
 * how large a film to make up. `load` boils an answer down to what the tests compare, and
 * `transfers` picks the requests for content out of that log. The tests share one block cache on
 * disk, so their order counts: one fills it with the film, a later one damages a block, and the
 * last expects the film whole again.
 */
import { existsSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { get } from 'node:http'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { member, startCloud } from '../../test/support/cloud.ts'
import { type HostedProject, hostedProject } from '../../test/support/hosted-project.ts'
import { likeTheCloud } from '../../test/support/like-the-cloud.ts'
import { become } from '../../test/support/person.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { velloranPaths } from '../install/base-data-folder.ts'
import { BLOCK, cachedBytes } from '../media/streaming/block-cache.ts'
import { addressOfStream, serveMediaTo } from '../media/streaming/media-server.ts'
import { registerStream } from '../media/streaming/streams.ts'
import { atSavePath } from '../vault/index.ts'
import { mediaHandlers } from './media.ts'

const { mediaUrl, streamHeld, streamUrl } = mediaHandlers
const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const folder = tempFolder('media')
/** As the cloud makes it up: each four of its bytes are the number of their place. */
const FILM = {
  size: 11 * BLOCK + 1000,
  // `end` is left out, as `subarray` has it, while an HTTP range includes its last byte:
  // `bytes=0-99` is `read(0, 100)`.
  read: (start: number, end: number) => allOfIt.subarray(start, end),
}
/**
 * No two places hold the same number, so bytes from a wrong place cannot pass for the right ones.
 * The size has to be a multiple of four, or the buffer would not be as long as `FILM.size`.
 */
const allOfIt = Buffer.from(Uint32Array.from({ length: FILM.size / 4 }, (_, place) => place).buffer)
/**
 * The space, the `&` and the letters beyond ASCII have to survive the way into an address and
 * back.
 */
const file = join(folder, 'naïve & ünïcode.mp4')
let project: HostedProject

beforeAll(async () => {
  serveMediaTo('app://local')
  // The value of a byte is its own offset, so an answer to `bytes=10-` has to begin with 10.
  writeFileSync(file, Buffer.from(Array.from({ length: 100 }, (_, n) => n)))
  project = await hostedProject(cloud, ann, 'Films', {
    'film.mp4': 'made by the cloud',
    'notes.txt': 'words',
    'a.svg': '<svg/>',
  })
  // With the local file gone, the film can come from nowhere but the cloud, which answers with
  // made bytes of `FILM.size` instead of this text.
  rmSync(join(project.folder, 'film.mp4'))
})
beforeEach(async () => {
  become(ann)
  await cloud.clear()
  await cloud.switches({ madeFiles: [{ path: 'film.mp4', size: FILM.size }] })
})

/**
 * The body is read to its end before anything is returned, so an answer that breaks off rejects
 * here instead of giving fewer bytes.
 */
async function load(address: string, range?: string, method = 'GET') {
  const answer = await fetch(address, { method, headers: range ? { range } : {} })
  const bytes = Buffer.from(await answer.arrayBuffer())
  return {
    status: answer.status,
    range: answer.headers.get('content-range'),
    length: answer.headers.get('content-length'),
    bytes,
  }
}
const transfers = async () => (await cloud.requests()).filter(({ path }) => path.startsWith('/signed/'))

// `first` and `last` are both included: the last 30 of 100 bytes are 70 to 99. For 416 they are 0
// and -1, which makes `subarray(0, 0)`, an empty body. Several ranges at once are answered with
// the whole file and 200.
test.each([
  [undefined, 200, null, 0, 99],
  ['bytes=0-', 206, 'bytes 0-99/100', 0, 99],
  ['bytes=10-999999', 206, 'bytes 10-99/100', 10, 99],
  ['bytes=-30', 206, 'bytes 70-99/100', 70, 99],
  ['bytes=0-1,5-6', 200, null, 0, 99],
  ['bytes=-0', 416, 'bytes */100', 0, -1],
  ['bytes=5-2', 416, 'bytes */100', 0, -1],
  ['bytes=100-', 416, 'bytes */100', 0, -1],
])('of a file on this computer, %s is answered with %d', async (asked, status, range, first, last) => {
  const address = (await mediaUrl(file))!
  expect(await load(address, asked)).toMatchObject({
    status,
    range,
    bytes: readFileSync(file).subarray(first, last + 1),
  })
  const head = await load(address, asked, 'HEAD')
  expect(head).toMatchObject({ status, range, bytes: Buffer.alloc(0) })
  // For `bytes=10-999999` that is 99 + 1 - 10 = 90, the length that a GET would have had.
  if (status !== 416) expect(head.length).toBe(String(last + 1 - first))
})

test('the server answers nobody who was not given an address', async () => {
  const { origin, pathname } = new URL((await mediaUrl(file))!)
  // The request always goes to the real origin, and just the Host header differs, as it would if
  // another name pointed to this computer.
  const status = (path: string, host = '127.0.0.1') =>
    new Promise(answered => get(origin + path, { headers: { host } }, ({ statusCode }) => answered(statusCode)))
  expect((await fetch(origin + pathname)).headers.get('access-control-allow-origin')).toBe('app://local')
  expect(await status(pathname, 'localhost:80')).toBe(200)
  // A name that merely begins with the right address must not do, so comparing beginnings would be
  // too little.
  expect(await status(pathname, '127.0.0.1.example.com')).toBe(403)
  // Two characters of the first path part change and the rest stays, so the refusal comes from
  // that part alone.
  expect(await status(pathname.replace(/^\/../, '/xx'))).toBe(403)
  expect((await fetch(origin + pathname, { method: 'POST' })).status).toBe(405)
  // A folder gets an address like a file; that there is nothing to send shows only when it is
  // fetched.
  expect((await fetch((await mediaUrl(folder))!)).status).toBe(404)
  // An address of this computer other than its innermost one.
  await expect(fetch(origin.replace('127.0.0.1', '127.0.0.2'))).rejects.toThrow('fetch failed')
})

test('a drawing runs no scripts when somebody opens it by itself, wherever it lies', async () => {
  const streamed = await streamUrl(project.folder, 'a.svg')
  for (const address of [await mediaUrl(join(project.folder, 'a.svg')), streamed.ok && streamed.url]) {
    // Had `streamUrl` failed, this would be `String(false)`, which is no address, and `fetch`
    // would throw. A bare `sandbox` allows no scripts.
    expect((await fetch(String(address))).headers.get('content-security-policy')).toBe('sandbox')
  }
})

test('what fails is logged without the word that opens every file', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const address = (await mediaUrl(join(folder, 'missing.mp4')))!
  expect((await fetch(address)).status).toBe(404)
  expect(log).toHaveBeenCalledOnce()
  // The path begins with a slash, so part 0 is empty and part 1 is the word that must stay out of
  // the log.
  expect(String(log.mock.calls[0])).not.toContain(new URL(address).pathname.split('/')[1])
  log.mockRestore()
})

test('an answer that can no longer come whole breaks off, and nobody waits for the rest', async () => {
  const shrinks = join(folder, 'shrinks.mp4')
  writeFileSync(shrinks, '')
  // 256 MiB, far more than the buffers between server and reader take in, so most of it is still
  // to be read when the file shrinks.
  truncateSync(shrinks, 2 ** 28)
  const answer = await fetch((await mediaUrl(shrinks))!)
  // `fetch` resolves with the headers, when the full length is already promised. From here on the
  // promise cannot be kept, and breaking the connection is the one way left to say so.
  truncateSync(shrinks, 0)
  await expect(answer.arrayBuffer()).rejects.toThrow('terminated')

  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await cloud.rule({ path: '/signed/', times: 1, cutAfter: 1000 })
  // Which of the two errors comes depends on whether the headers had arrived before the connection
  // broke.
  await expect(load((await mediaUrl(join(project.folder, 'film.mp4')))!)).rejects.toThrow(/terminated|fetch failed/)
  log.mockRestore()
})

test('a film that lies only in the cloud streams from any place, and a second look costs no transfer', async () => {
  const address = (await mediaUrl(join(project.folder, 'film.mp4')))!
  // In the middle of block 9, so that neither the start of the film nor the start of a block is
  // what the player asks for.
  const at = 9 * BLOCK + 123
  expect((await load(address, `bytes=${at}-${at + 99}`)).bytes).toEqual(FILM.read(at, at + 100))
  // What the player waits for is asked first, and nothing before it; the beginning of the block comes once nobody watches.
  const [film, ...later] = (await transfers()).map(({ headers }) => headers.range)
  expect(film).toMatch(`bytes=${at}-`)
  expect(later.length).toBeLessThan(2)
  // 100 bytes were asked for, yet the whole block ends up held, once its first 123 bytes are
  // fetched too.
  await expect.poll(async () => (await streamHeld(project.folder, ['film.mp4']))['film.mp4']?.held).toBe(BLOCK)

  const whole = await load(address)
  expect(whole.bytes.equals(FILM.read(0, FILM.size))).toBe(true)
  await expect
    .poll(() => streamHeld(project.folder, ['film.mp4', 'notes.txt']))
    .toEqual({
      'film.mp4': { held: FILM.size, size: FILM.size },
      'notes.txt': { held: 0, size: null },
    })
  // Empties the log, so that the check at the end counts just what the next two reads cost.
  await cloud.clear()
  expect((await load(address)).bytes.equals(whole.bytes)).toBe(true)
  expect((await load(address, 'bytes=-10')).bytes).toEqual(FILM.read(FILM.size - 10, FILM.size))
  expect(await transfers()).toEqual([])
})

test('of what is kept nothing comes from another place of the film, whatever the cloud sends', async () => {
  const asked: string[] = []
  const { server: wrong, host } = await likeTheCloud((request, response) => {
    asked.push(request.headers.range!)
    // The pattern needs a number on both sides of the dash, so a request without an end would
    // throw here.
    const [start, end] = /\d+-\d+/.exec(request.headers.range!)![0].split('-').map(Number) as [number, number]
    const last = Math.min(end, 2 * BLOCK - 1)
    // Right at first, it then begins a byte too late.
    const from = start + Math.min(1, asked.length - 1)
    // The first answer is right. The second is asked for `BLOCK` to `BLOCK + 99`, but names `BLOCK
    // + 1` as its start and sends 100 bytes from there: the expected length, shifted by one.
    response.writeHead(206, { 'content-range': `bytes ${from}-${last}/${2 * BLOCK}` })
    response.end(FILM.read(from, from + last + 1 - start))
  })
  const url = `http://${host}/`
  const id = registerStream('wrong', 'video/mp4', async () => ({ ok: true, url, expires: Date.now() + 9e5 }))
  const at = BLOCK + 100
  const { bytes } = await load(await addressOfStream(id, 'film.mp4'), `bytes=${at}-`)
  expect(bytes.equals(FILM.read(at, 2 * BLOCK))).toBe(true)
  // First comes what the reader waits for, then the 100 bytes before it that would complete the
  // block.
  await expect.poll(() => asked, { timeout: 5000 }).toEqual([expect.anything(), `bytes=${BLOCK}-${at - 1}`])
  // Gives a wrongly kept block the time to be written; without the wait the next check could pass
  // too early.
  await new Promise(resolve => setTimeout(resolve, 100))
  expect((await cachedBytes(id)).held).toBe(0)
  // `close` alone would wait for connections that are still open.
  wrong.closeAllConnections()
  wrong.close()
  vi.unstubAllEnvs()
})

test('what is damaged in the cache comes anew, and an address that no longer holds is signed again', async () => {
  const address = (await mediaUrl(join(project.folder, 'film.mp4')))!
  const kept = join(velloranPaths().dataDir, 'stream-cache')
  // The cache has a folder for each stream and in it a file for each block, named by its number.
  // That block 3 is there at all is owed to the earlier test that read the whole film.
  const film = readdirSync(kept).find(stream => existsSync(join(kept, stream, '3')))!
  writeFileSync(join(kept, film, '3'), 'short')
  // The damaged block has to be fetched again, and the first attempt is turned away once, so one
  // read goes through both repairs.
  await cloud.rule({ path: '/signed/', status: 403, times: 1, json: {} })
  expect((await load(address, `bytes=${3 * BLOCK}-${3 * BLOCK + 9}`)).bytes).toEqual(
    FILM.read(3 * BLOCK, 3 * BLOCK + 10),
  )
})

test('a file at an older save streams from that save, and one that was never there does not', async () => {
  const { folder } = project
  const url = await streamUrl(folder, 'notes.txt')
  expect(url.ok && (await load(url.url)).bytes.toString()).toBe('words')
  // `notes.txt` was not streamed before, so its request did reach the cloud, and `at` in it names
  // the save that was read.
  const save = (await cloud.requests()).find(({ path }) => path.startsWith('/signed/'))!.query.at!
  expect((await load((await mediaUrl(atSavePath(folder, save, 'notes.txt')))!)).bytes.toString()).toBe('words')
  expect(await streamUrl(folder, '')).toEqual({ ok: false, error: 'name a project and a file in it' })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  // An address is given out without looking whether the file exists; the 502 comes when it is
  // loaded.
  const missing = await streamUrl(folder, 'missing.mp4')
  expect(missing.ok && (await load(missing.url))).toMatchObject({ status: 502 })
  log.mockRestore()
})

test('whoever lost the right to a file also loses what is kept of it', async () => {
  const address = (await mediaUrl(join(project.folder, 'film.mp4')))!
  // What was damaged comes anew once nobody watches.
  await expect.poll(async () => (await streamHeld(project.folder, ['film.mp4']))['film.mp4']!.held).toBe(FILM.size)
  await cloud.rule({ path: '/file', status: 403, json: { error: 'not for you' } })
  // Only `Date` is faked, so timers and the network go on as usual. Five minutes ahead, the right
  // to the film has to be asked for again, although all its blocks are held.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 300_000 })
  const answer = await load(address)
  vi.useRealTimers()
  expect(answer).toMatchObject({ status: 403, bytes: Buffer.from('not for you') })
  expect(await streamHeld(project.folder, ['film.mp4'])).toEqual({ 'film.mp4': { held: 0, size: null } })
})
