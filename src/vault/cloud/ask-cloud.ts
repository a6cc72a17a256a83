import { type IncomingMessage, request as open, type RequestOptions } from 'node:http'
import { Readable } from 'node:stream'
import { fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { ProvingAgent } from '../../base/server-proof.ts'

/** `fetch` for the cloud's addresses: a failure says in plain words that nobody answered there. */
export async function askCloud(address: string, request?: RequestInit): Promise<Response> {
  try {
    return await fetchFromCloud(address, request)
  } catch (error) {
    throw outOfReach(error as Error, 'no connection')
  }
}

function outOfReach(error: Error, otherwise: string): Error {
  const { name, cause } = error as Error & { cause?: { code?: string; message?: string } }
  const why = name === 'TimeoutError' ? 'no answer in time' : (cause?.code ?? cause?.message ?? otherwise)
  const said = new Error(`the cloud cannot be reached right now (${why})`, { cause: error })
  said.name = name
  return said
}

/** `fetch` for the cloud's addresses. A cloud on this machine proves first that it is the one that the request is for. */
export function fetchFromCloud(address: string, request?: RequestInit): Promise<Response> {
  return isOnThisMachine(address) ? fetchFromHere(address, request) : fetch(address, request)
}

/** Does something around the requests to a cloud on this machine, which the platform's `fetch` does not see. */
export function aroundLocalFetch(wrap: (plain: typeof fetch) => typeof fetch): void {
  fetchFromHere = wrap(fetchFromHere as typeof fetch)
}

const HERE = /^http:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?:[:/]|$)/i
const REDIRECTS_MOST = 5
/** For so long the platform's `fetch` bears silence, too. */
const SILENT_MS = 300_000
/** The platform takes no body for these, not even an empty one. */
const WITHOUT_BODY = new Set([204, 205, 304])

/** Sends requests to a cloud on this machine, which `VELLORAN_CLOUD_KEY` tells from other programs. */
export const provingAgent = new ProvingAgent(() => process.env.VELLORAN_CLOUD_KEY)

export const isOnThisMachine = (address: string): boolean => HERE.test(address)

type Fetch = (address: string, request?: RequestInit) => Promise<Response>

let fetchFromHere: Fetch = (address, request = {}) => fetchLocally(address, request, REDIRECTS_MOST)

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

/** No list of the cloud comes near this; an answer without an end would fill the memory. */
const MOST_BYTES = 256 * 1024 * 1024
const A_PAGE = 'a web page came in place of its answer'

/**
 * The text of an answer. One that was cut off tells nothing of what was asked for, as if there were none, and neither
 * does a web page.
 */
export async function textOfAnswer(answer: Response): Promise<string> {
  // Its status has refused already.
  if (!answer.ok) return wholeText(answer).catch(() => '')
  const text = await wholeText(answer).catch(error => {
    throw outOfReach(error as Error, 'its answer was cut off')
  })
  if (isWebPage(answer)) throw outOfReach(new Error(A_PAGE), A_PAGE)
  return text
}

export async function wholeText({ body }: Response, most = MOST_BYTES): Promise<string> {
  const pieces: Uint8Array[] = []
  let bytes = 0
  for await (const piece of body ?? []) {
    bytes += piece.length
    if (bytes > most) throw new Error('the answer is too long')
    pieces.push(piece)
  }
  return new TextDecoder().decode(Buffer.concat(pieces))
}

/** Whether an answer comes from somebody in between, such as a guest network or a filter: the cloud's are no web pages. */
export function isWebPage({ headers }: Response): boolean {
  return (headers.get('content-type') ?? '').startsWith('text/html')
}

/** Whether a status says only that the cloud cannot answer now, being out of order or asked too much: later it may. */
export function isBusyStatus(status: number): boolean {
  return status === 429 || status >= 500
}

const MOST = 200

/** "the vault answered 503 reading the tags: it cannot answer right now, try again shortly". */
export function answeredWords({ status, text = '' }: { status: number; text?: string }, doing = ''): string {
  const said = ownWords(text)
  return `the vault answered ${status}${doing && ` ${doing}`}${said ? `: ${said}` : tryLater(status)}`
}

/** What an answer that refuses says for people, in one line: it may name them and what they wrote. */
export function ownWords(text: string): string {
  const { message, error } = fieldsOf(text)
  // What stands before a vault that is away answers with a page.
  const isForPeople = !/^\s*[<{[]/.test(text)
  return plainLine(message) || plainLine(error) || (isForPeople ? plainLine(text).slice(0, MOST) : '')
}

/** Ends the sentence that names a status, which few people can read. */
export function tryLater(status: number): string {
  return isBusyStatus(status) ? ': it cannot answer right now, try again shortly' : ''
}
