import { createServer, get, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { linkPreview, resetForTests } from './link-preview.ts'
import { internet, privateAddress, type Way } from './public-page.ts'

const PUBLIC = '93.184.216.34'
let serve: (request: IncomingMessage, response: ServerResponse) => void
let asked: string[] = []
const names: Record<string, string[]> = {}

const server = createServer((request, response) => {
  asked.push(`${request.headers.host}${request.url}`)
  serve(request, response)
})
await new Promise<void>(ready => server.listen(0, '127.0.0.1', ready))
const { port } = server.address() as AddressInfo

/** Every public address leads to the server here. */
const way: Way = {
  addressesOf: async name => names[name] ?? [PUBLIC],
  get: (link, address, headers) =>
    new Promise((answered, failed) => {
      expect(privateAddress(address)).toBe(false)
      const options = {
        host: '127.0.0.1',
        port,
        path: link.pathname + link.search,
        headers: { ...headers, host: link.host },
      }
      get(options, answered).on('error', failed)
    }),
}
const card = (link: string) => linkPreview(link, way)
const page = (html: string) => (_request: IncomingMessage, response: ServerResponse) =>
  response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(html)

beforeEach(() => {
  resetForTests()
  asked = []
})
afterAll(() => {
  vi.useRealTimers()
  server.closeAllConnections()
  server.close()
})

test('a page is shown with what it says of itself', async () => {
  serve = page(`<HTML><title>plain</title><meta charset=utf-8>
    <meta property="og:title" content="Über &amp;lt; &#x41;&#66;  two
      lines"><meta name='description' content='what <b>it</b> tells'>
    <META content="/a.png" property="OG:image"><link rel="icon" href="i.ico"></head><title>other</title>`)
  expect(await card('https://www.example.com/deep/page')).toEqual({
    ok: true,
    title: 'Über &lt; AB two lines',
    description: 'what <b>it</b> tells',
    image: 'https://www.example.com/a.png',
    site: 'example.com',
    icon: 'https://www.example.com/deep/i.ico',
  })
  expect(await card('http://example.com/')).toMatchObject({ image: undefined, icon: undefined })
})

test('a film is shown as its site tells it', async () => {
  serve = (_request, response) =>
    response.end(JSON.stringify({ title: 'T', author_name: 'A', provider_name: 'P', thumbnail_url: 'http://x/' }))
  expect(await card('https://m.vimeo.com/1?a=b')).toEqual({ ok: true, title: 'T', author: 'A', site: 'P' })
  expect(asked).toEqual(['vimeo.com/api/oembed.json?url=https%3A%2F%2Fm.vimeo.com%2F1%3Fa%3Db'])
})

test.each([
  'http://127.0.0.1/',
  'http://2130706433/',
  'http://192.168.1.1/',
  'http://[::1]/',
  'http://[::ffff:10.0.0.1]/',
  'http://printer.local/',
  'http://localhost/',
  'http://mixed.example/',
  'http://nobody.example/',
  'https://example.com:8080/',
  'https://user:word@example.com/',
  'file:///etc/passwd',
  'http://example.com/away',
])('%s is not asked for: it may lie in the own network', async link => {
  Object.assign(names, { 'mixed.example': [PUBLIC, '10.0.0.1'], 'nobody.example': [] })
  serve = (_request, response) => response.writeHead(302, { location: 'http://169.254.169.254/latest' }).end()
  expect(await card(link)).toEqual({ ok: false, error: 'not a page' })
  expect(asked).toEqual(link.endsWith('away') ? ['example.com/away'] : [])
})

test.each([
  ['8.8.8.8', false],
  ['100.63.255.255', false],
  ['100.64.0.1', true],
  ['172.31.255.255', true],
  ['172.32.0.0', false],
  ['224.0.0.1', true],
  ['255.255.255.255', true],
  ['2606:4700::1111', false],
  ['::', true],
  ['fe80::1%eth0', true],
  ['fdff::1', true],
  ['::ffff:8.8.8.8', false],
  ['::127.0.0.1', true],
  ['64:ff9b::10.1.2.3', true],
  ['64:ff9b::8.8.8.8', false],
  ['2002:0a00:0001::1', true],
  ['2002:0808:0808::1', false],
  ['10.0.0', true],
  ['', true],
])('whether %s may lie in the own network: %s', (address, isPrivate) => {
  expect(privateAddress(address)).toBe(isPrivate)
})

test('the server asked is the one whose address was judged, whatever the name leads to by then', async () => {
  serve = (_request, response) => response.end('here')
  const answer = await internet.get(new URL(`http://changed.example:${port}/x`), '127.0.0.1', {})
  expect((await answer.setEncoding('utf8').toArray()).join('')).toBe('here')
  expect(asked).toEqual([`changed.example:${port}/x`])
})

test('four requests are made for a card, and no more', async () => {
  serve = (request, response) => response.writeHead(301, { location: `${request.url}x` }).end()
  expect(await card('https://example.com/')).toEqual({ ok: false, error: 'not a page' })
  expect(asked).toHaveLength(4)
})

test('pages that never end, or are made to be slow to read, hold nothing up', async () => {
  serve = (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html' })
    response.write('<title>long</title>')
    const more = () => {
      while (response.write('<meta a='.repeat(10_000)));
    }
    response.on('drain', more)
    more()
  }
  const start = performance.now()
  expect(await card('https://example.com/')).toMatchObject({ ok: true, title: 'long' })
  expect(performance.now() - start).toBeLessThan(2000)
})

test('a card is kept for an hour, be it a failure', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  serve = page('<title>first</title>')
  await card('https://example.com/')
  serve = page('<title>second</title>')
  expect(await card('https://example.com/')).toMatchObject({ title: 'first' })
  vi.setSystemTime(Date.now() + 3_600_001)
  expect(await card('https://example.com/')).toMatchObject({ title: 'second' })
  expect(await card('no link')).toEqual({ ok: false, error: 'Invalid URL' })
})
