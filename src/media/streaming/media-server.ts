import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, resolve } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isId } from '../../base/ids.ts'
import { sameToken } from '../../base/same-token.ts'
import { holdsOwnSecret } from '../../install/files-with-tokens.ts'
import { contentType, rangeAnswer, rangeAsked, refuse, typeHeaders } from './media-answer.ts'
import { serveStream } from './stream-relay.ts'

/** In every address: who has one may ask for any file of this person, until the application ends. */
const MEDIA_TOKEN = randomBytes(24).toString('hex')
/** The usual 64 KB take three times as long. */
const PIECE = 2 ** 20

let pageOrigin = 'null'
let starting: Promise<string> | undefined
let origin: string | undefined

/** Lets the pages of an origin read what they load, and not only show it. */
export function serveMediaTo(appOrigin: string): void {
  pageOrigin = appOrigin
}

/** The address at which a page can load a file of this computer. */
export async function fileAddress(path: string): Promise<string> {
  const name = encodeURIComponent(basename(path))
  return `${await startMediaServer()}/${MEDIA_TOKEN}/${Buffer.from(path).toString('base64url')}/${name}`
}

/** The address of a registered stream. */
export async function addressOfStream(id: string, path: string): Promise<string> {
  return `${await startMediaServer()}/${MEDIA_TOKEN}/s/${id}/${encodeURIComponent(basename(path))}`
}

/** Whether an address is one of our streams. */
export const isOwnStream = (address: string): boolean =>
  origin !== undefined && address.startsWith(`${origin}/${MEDIA_TOKEN}/s/`)

/** Answers where it listens. One that could not start is tried again at the next call. */
function startMediaServer(): Promise<string> {
  starting ??= listening().catch(error => {
    starting = undefined
    throw error
  })
  return starting
}

async function listening(): Promise<string> {
  const server = createServer((request, response) => void answer(request, response))
  await new Promise<void>((ready, failed) => server.once('error', failed).listen(0, '127.0.0.1', ready))
  server.unref()
  const { port } = server.address() as AddressInfo
  console.log(`[media] serving on 127.0.0.1:${port}`)
  origin = `http://127.0.0.1:${port}`
  return origin
}

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const [token = '', ...way] = (request.url ?? '').split('?')[0]!.split('/').filter(Boolean)
  try {
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405, 'method')
    if (!/^(127\.0\.0\.1|\[::1\]|localhost)(:\d+)?$/i.test(request.headers.host ?? '')) {
      return refuse(response, 403, 'host')
    }
    if (!sameToken(token, MEDIA_TOKEN)) return refuse(response, 403, 'token')
    if (way[0] === 's' && isId(way[1])) {
      return await serveStream(way[1]!, request, response, mediaHeaders())
    }
    const asked = Buffer.from(way[0] ?? '', 'base64url').toString()
    if (asked === '') return refuse(response, 400, 'path')
    // To the system, `..` behind a link leads elsewhere than to the place that is judged here.
    const path = resolve(asked)
    if (holdsOwnSecret(path)) return refuse(response, 403, "the app's own")
    await serveFile(path, request, response)
  } catch (error) {
    // The address without its token, which opens every file.
    console.error(`[media] /${way.join('/')}: ${(error as Error).message}`)
    refuse(response, 404, 'unavailable')
  }
}

async function serveFile(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const found = await stat(path)
  if (!found.isFile()) return refuse(response, 404, 'not a file')
  const { status, headers, start, end } = rangeAnswer(rangeAsked(request.headers.range, found.size), found.size)
  response.writeHead(status, { ...mediaHeaders(), ...headers, ...typeHeaders(contentType(path)) })
  if (request.method === 'HEAD' || end < start) return void response.end()
  const file = createReadStream(path, { start, end, highWaterMark: PIECE })
  // A reader who hangs up ends the file's reading, and a file that can't be read on ends the connection.
  await pipeline(file, response, { end: false }).catch(() => response.destroy())
  if (file.bytesRead === end - start + 1) response.end()
  else response.destroy()
}

const mediaHeaders = () => ({
  'Accept-Ranges': 'bytes',
  'Cache-Control': 'no-store',
  'Access-Control-Allow-Origin': pageOrigin,
  Vary: 'Origin',
  'Access-Control-Expose-Headers': 'Content-Range, Content-Length, Accept-Ranges',
})
