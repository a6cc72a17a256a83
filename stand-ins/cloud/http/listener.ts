import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { handleVaultTransfer, TRANSFER_PREFIX } from '../../store/vault-side.ts'
import type { Cloud } from '../cloud-context.ts'
import { forcedAnswer } from '../test-control.ts'
import { type Answer, type Ask, refuse } from './answer.ts'
import type { Route } from './routes.ts'

const BODY_MOST = 256 * 1024 * 1024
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
  const { method = 'GET', headers } = request
  const { pathname: path, searchParams: query } = url
  const found = find(method, path)
  // The engine's requests carry pieces of files, and are read by the store itself.
  const isTransfer = path.startsWith(TRANSFER_PREFIX)
  const body = isTransfer ? ({ ok: true, fields: {} } as const) : await readBody(request)
  if (!body.ok) return send(request, response, refuse(body.status, 'bad_request', body.error))
  if (cloud.control && found?.route.service !== 'control') {
    const service = isTransfer ? 'vault' : (found?.route.service ?? null)
    const asked = { service, method, path, query: Object.fromEntries(query), headers, body: body.fields }
    const forced = await forcedAnswer(cloud.control, asked)
    if (forced === 'drop') return void request.socket.destroy()
    if (forced) return send(request, response, forced)
  }
  if (isTransfer) return handleVaultTransfer(request, response, cloud.vault, cloud.access)
  if (!found) return send(request, response, refuse(404, 'no_route', `nothing answers ${method} ${path}`))
  const ask: Ask = { method, path, params: found.params, query, headers, body: body.fields }
  return send(request, response, await found.route.answer(cloud, ask))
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
): Promise<{ ok: true; fields: Record<string, unknown> } | { ok: false; status: number; error: string }> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > BODY_MOST) return { ok: false, status: 413, error: 'the request is too large' }
    chunks.push(chunk)
  }
  if (size === 0) return { ok: true, fields: {} }
  try {
    const value: unknown = JSON.parse(Buffer.concat(chunks).toString('utf8'))
    const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value)
    return { ok: true, fields: isRecord ? (value as Record<string, unknown>) : {} }
  } catch {
    return { ok: false, status: 400, error: 'the request is not JSON' }
  }
}

async function send(request: IncomingMessage, response: ServerResponse, answer: Answer): Promise<void> {
  const json = answer.json === undefined ? undefined : JSON.stringify(answer.json)
  const bytes = json ?? answer.bytes ?? ''
  const headers: Record<string, string> = { 'cache-control': 'no-store', ...answer.headers }
  if (json !== undefined) headers['content-type'] = 'application/json; charset=utf-8'
  if (!(bytes instanceof Readable)) headers['content-length'] ??= String(Buffer.byteLength(bytes))
  if (answer.status === 304) delete headers['content-length']
  response.writeHead(answer.status, headers)
  if (request.method === 'HEAD' || !(bytes instanceof Readable)) {
    response.end(request.method === 'HEAD' ? undefined : bytes)
    return
  }
  await pipeline(bytes, response)
}

/** A defect of the cloud, or a caller that went away: neither ends the others' requests. */
function fail(response: ServerResponse, error: unknown): void {
  if (response.headersSent || response.destroyed) {
    response.destroy()
    return
  }
  console.error(error)
  response.writeHead(500, { 'content-type': 'application/json' })
  response.end(JSON.stringify(refuse(500, 'defect', 'the cloud met a defect of its own').json))
}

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
