import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { setImmediate as others, setTimeout as wait } from 'node:timers/promises'
import { asFields } from '../../../src/base/json-of.ts'
import { PROOF_PATH } from '../../../src/base/server-proof.ts'
import { TRANSFER_PREFIX } from '../../store/frames.ts'
import { PieceDamaged } from '../../store/pieces.ts'
import type { Cloud } from '../cloud-context.ts'
import { ownProof } from '../keys.ts'
import { type Logged, ruledAnswer, ruleFor } from '../test-rules.ts'
import { handleVaultTransfer } from '../vault-transfer.ts'
import { type Answer, type Ask, refuse } from './answer.ts'
import type { Route } from './routes.ts'

const TURN_MS = 10
/** A list of 200 paths or 100 save ids travels in the address. */
const HEADERS_MOST = 1024 * 1024

/** One listener for every service. It answers once `cloud` is there, so that a port can be had before the state opens. */
export function newListener(cloud: () => Cloud, routes: Route[]): Server {
  const find = routeFinder(routes)
  const server = createServer({ maxHeaderSize: HEADERS_MOST, keepAliveTimeout: 75_000 }, (request, response) => {
    serve(cloud(), find, request, response).catch(error => fail(response, error))
  })
  // A push of many gigabytes may take hours.
  server.requestTimeout = 0
  return server
}

async function serve(cloud: Cloud, find: FindRoute, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = addressOf(request)
  if (!url) return send(request, response, refuse(400, 'bad_request', 'that is not an address'))
  if (!isOwnHost(request)) return send(request, response, refuse(421, 'other_host', 'this cloud serves this computer'))
  const { method = 'GET', headers } = request
  if (method !== 'GET' && !isOwnPage(headers)) {
    return send(request, response, refuse(403, 'other_page', 'another page may only look at this cloud'))
  }
  const { pathname: path, searchParams: query } = url
  if (path.startsWith(PROOF_PATH)) {
    return send(request, response, { status: 200, bytes: ownProof(cloud.state, path.slice(PROOF_PATH.length)) })
  }
  const found = find(method, path)
  // The engine's requests carry pieces of files, and are read by the store itself.
  const isTransfer = path.startsWith(TRANSFER_PREFIX)
  const isSteered = cloud.control !== undefined && found?.route.service !== 'control'
  const service = isTransfer ? 'vault' : (found?.route.service ?? null)
  const seen: Logged = { service, method, path, query: Object.fromEntries(query), headers: { ...headers } }
  const rule = isSteered ? ruleFor(cloud.control!, seen) : undefined
  if (rule?.delayMs) await wait(rule.delayMs, undefined, { signal: cloud.control?.waits.signal }).catch(() => {})
  if (rule?.drop) return void request.socket.destroy()
  for (const name of rule?.without ?? []) delete headers[name]
  const ruled = rule && ruledAnswer(rule)
  if (isTransfer && !ruled) return handleVaultTransfer(request, response, cloud.vault, cloud.access)
  if (ruled) {
    // Tests look at what was sent also where they choose the answer.
    const body = isTransfer ? undefined : await readBody(request, found?.route.bodyMost ?? 0)
    if (body?.ok) seen.body = body.fields
  }
  const ask: Ask = { method, path, params: found?.params ?? {}, query, headers, body: {} }
  const answer = ruled ?? (await answerOf(cloud, found?.route, ask, request, seen))
  return send(request, response, { ...answer, headers: { ...answer.headers, ...rule?.headers } }, rule?.cutAfter)
}

/** Who may not ask, or asks for nothing that there is, is told so before the body is read. */
async function answerOf(
  cloud: Cloud,
  route: Route | undefined,
  ask: Ask,
  request: IncomingMessage,
  seen: Logged,
): Promise<Answer> {
  if (!route) return refuse(404, 'no_route', `nothing answers ${ask.method} ${ask.path}`)
  const entered = route.enter(cloud, ask)
  if (typeof entered !== 'function') return entered
  const body = await readBody(request, route.bodyMost)
  if (!body.ok) return refuse(body.status, 'bad_request', body.error)
  seen.body = body.fields
  return entered({ ...ask, body: body.fields })
}

function addressOf(request: IncomingMessage): URL | undefined {
  try {
    return new URL(request.url ?? '/', 'http://cloud')
  } catch {
    return undefined
  }
}

async function readBody(
  request: IncomingMessage,
  most: number,
): Promise<{ ok: true; fields: Record<string, unknown> } | { ok: false; status: number; error: string }> {
  const chunks: Buffer[] = []
  const tooLarge = { ok: false, status: 413, error: 'the request is too large' } as const
  let size = 0
  if (Number(request.headers['content-length'] ?? 0) > most) return tooLarge
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > most) return tooLarge
    chunks.push(chunk)
  }
  if (size === 0) return { ok: true, fields: {} }
  const text = Buffer.concat(chunks).toString('utf8')
  if (request.headers['content-type'] === 'application/x-www-form-urlencoded') {
    return { ok: true, fields: Object.fromEntries(new URLSearchParams(text)) }
  }
  try {
    return { ok: true, fields: asFields(JSON.parse(text)) }
  } catch {
    return { ok: false, status: 400, error: 'the request is not JSON' }
  }
}

async function send(
  request: IncomingMessage,
  response: ServerResponse,
  answer: Answer,
  cutAfter = Number.POSITIVE_INFINITY,
): Promise<void> {
  const json = answer.json === undefined ? undefined : JSON.stringify(answer.json)
  const bytes = json ?? answer.bytes ?? ''
  const headers: Record<string, string> = { 'cache-control': 'no-store' }
  if (json !== undefined) headers['content-type'] = 'application/json; charset=utf-8'
  if (typeof bytes === 'string' && answer.status !== 304) headers['content-length'] = String(Buffer.byteLength(bytes))
  response.writeHead(answer.status, { ...headers, ...answer.headers })
  if (request.method === 'HEAD') return void response.end()
  if (cutAfter !== Number.POSITIVE_INFINITY) return sendPart(response, bytes, cutAfter)
  if (typeof bytes === 'string') return void response.end(bytes)
  return pipeline(inTurns(bytes), response)
}

/** Other requests get their turn while a large answer is made, however fast its asker reads. */
async function* inTurns(chunks: Iterable<Buffer>): AsyncGenerator<Buffer> {
  let since = performance.now()
  for (const chunk of chunks) {
    yield chunk
    if (performance.now() - since < TURN_MS) continue
    await others()
    since = performance.now()
  }
}

/** The beginning of an answer, and then a lost connection. */
async function sendPart(response: ServerResponse, bytes: string | Iterable<Buffer>, length: number): Promise<void> {
  let left = length
  for (const chunk of typeof bytes === 'string' ? [Buffer.from(bytes)] : bytes) {
    await new Promise(sent => response.write(chunk.subarray(0, left), sent))
    left -= chunk.length
    if (left <= 0) break
  }
  response.destroy()
}

/** A defect of the cloud, or a caller that went away: neither ends the others' requests. */
function fail(response: ServerResponse, error: unknown): void {
  if (response.headersSent || response.destroyed) {
    response.destroy()
    return
  }
  console.error(error)
  response.writeHead(500, { 'content-type': 'application/json' })
  const isDamaged = error instanceof PieceDamaged
  const { json } = isDamaged ? refuse(500, 'damaged', LOST) : refuse(500, 'defect', 'the cloud met a defect of its own')
  response.end(JSON.stringify(json))
}

const LOST = 'the cloud has lost a text of this project, until somebody who has it sends again'

type FindRoute = (method: string, path: string) => { route: Route; params: Record<string, string> } | undefined

function routeFinder(routes: Route[]): FindRoute {
  const table = routes.map(route => ({ route, test: pathTest(route.path) }))
  return (method, path) => {
    for (const { route, test } of table) {
      if (route.method !== method && route.method !== '*') continue
      const match = test.exec(path)
      const params = match && decoded(match.groups ?? {})
      if (params) return { route, params }
    }
    return undefined
  }
}

function pathTest(path: string): RegExp {
  const source = path
    .replace(/[.]/g, '\\.')
    .replace(/:(\w+)/g, '(?<$1>[^/]+)')
    .replace(/\*$/, '(?<rest>.*)')
  return new RegExp(`^${source}$`)
}

function decoded(groups: Record<string, string>): Record<string, string> | undefined {
  try {
    return Object.fromEntries(Object.entries(groups).map(([name, value]) => [name, decodeURIComponent(value)]))
  } catch {
    return undefined
  }
}

/**
 * Whether a request was meant for this computer. A web page can have its own address point here, and would then pass for
 * a page of the cloud's; its requests still name that address.
 */
export function isOwnHost({ headers }: Pick<IncomingMessage, 'headers'>): boolean {
  return /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i.test(headers.host ?? '')
}

/**
 * Another page in the person's browser could use up the tries of their sign-in. What comes with a credential is a program's,
 * whatever page it names: no browser lets a page send that elsewhere.
 */
function isOwnPage({ authorization, origin, host }: IncomingMessage['headers']): boolean {
  return authorization !== undefined || origin === undefined || origin === `http://${host}`
}
