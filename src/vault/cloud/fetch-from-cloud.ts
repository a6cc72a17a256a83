import { type IncomingMessage, request as open, type RequestOptions } from 'node:http'
import { Readable } from 'node:stream'
import { provingAgent } from '../../base/server-proof.ts'

const HERE = /^http:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?:[:/]|$)/i
const REDIRECTS_MOST = 5
/** For so long the platform's `fetch` bears silence, too. */
const SILENT_MS = 300_000
/** The platform takes no body for these, not even an empty one. */
const WITHOUT_BODY = new Set([204, 205, 304])

type Fetch = (address: string, request?: RequestInit) => Promise<Response>

let fetchFromHere: Fetch = (address, request = {}) => fetchLocally(address, request, REDIRECTS_MOST)

export const isOnThisMachine = (address: string): boolean => HERE.test(address)

/** `fetch` for the cloud's addresses. A cloud on this machine proves first that it is the one that the request is for. */
export function fetchFromCloud(address: string, request?: RequestInit): Promise<Response> {
  return isOnThisMachine(address) ? fetchFromHere(address, request) : fetch(address, request)
}

/** Does something around the requests to a cloud on this machine, which the platform's `fetch` does not see. */
export function aroundLocalFetch(wrap: (plain: typeof fetch) => typeof fetch): void {
  fetchFromHere = wrap(fetchFromHere as typeof fetch)
}

async function fetchLocally(address: string, request: RequestInit, redirects: number): Promise<Response> {
  const answer = await answerTo(address, request)
  const { statusCode: status = 0, headers } = answer
  if (headers.location && status > 300 && status < 400 && request.redirect !== 'manual' && redirects > 0) {
    answer.resume()
    const next = new URL(headers.location, address)
    if (next.origin !== new URL(address).origin) throw new TypeError(`${address} leads elsewhere`)
    return fetchLocally(next.href, request, redirects - 1)
  }
  const isEmpty = WITHOUT_BODY.has(status) || request.method === 'HEAD'
  if (isEmpty) answer.resume()
  const body = isEmpty ? null : (Readable.toWeb(answer) as ReadableStream)
  const response = new Response(body, { status, headers: headers as Record<string, string> })
  return Object.defineProperty(response, 'url', { value: address })
}

/** Fails as `fetch` does: with the signal's reason, or with what went wrong as the cause. */
function answerTo(address: string, { method = 'GET', headers, body, signal }: RequestInit): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const options: RequestOptions = {
      agent: provingAgent,
      method,
      timeout: SILENT_MS,
      headers: Object.fromEntries(new Headers(headers)),
    }
    const asked = open(address, options)
    // Left out of a DELETE, and then the server takes the body for another request.
    if (body) asked.setHeader('content-length', Buffer.byteLength(body as string))
    let answer: IncomingMessage | undefined
    const abort = () => (answer ?? asked).destroy(signal!.reason as Error)
    signal?.addEventListener('abort', abort, { once: true })
    // Whoever reads slowly leaves something to be read.
    asked.on('timeout', () => answer?.readableLength || asked.destroy(new Error('no answer in time')))
    asked.on('response', response => resolve((answer = response)))
    asked.on('error', error =>
      reject(signal?.aborted ? signal.reason : new TypeError('fetch failed', { cause: error })),
    )
    asked.on('close', () => signal?.removeEventListener('abort', abort))
    asked.end(body as string | undefined)
  })
}
