/*
 * Takes an HTTP request to the running service from its admission check to its answer, and keeps
 * the event streams of linked processes. A request must pass `keptOut` and match a route or a hook
 * before its body is read, up to the limit set for it. Route functions work on the shared `Served`
 * record and return an answer for `serve` to send. Following events instead leaves the response
 * open in `eventStreams`, through which later events, such as a moved copy or a question, reach
 * the linked processes.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { asFields, fieldsOf, jsonOf, textOf } from '../../base/json-of.ts'
import { sendsFor } from '../cloud/credential.ts'
import type { CommandCalls } from './command-calls.ts'
import { answerHookCommand, answerHttpHook, hearMcpSession } from './hook-calls.ts'
import { appNotOpen, type UiAsks } from './questions-in-app.ts'
import { keepClaim } from './renew-claims.ts'
import { bodyOf, fine, hookAsked, keptOut, pathOf, type RouteAnswer, refusal, send, sendJson } from './service-door.ts'
import type { RunningService, ServiceEvent } from './service-host.ts'
import type { PushLine } from './service-push.ts'
import type { ServiceStatus } from './service-status.ts'
import { answerAgentRun } from './what-agent-did.ts'

/** What the routes of a running service reach. */
export type Served = {
  service: RunningService
  token: string
  streams: EventStreams
  asks: UiAsks
  pushes: PushLine
  calls: CommandCalls
  status(): ServiceStatus
  rescan(): void
  stop(): void
  /** Counts a read of tags that was answered from a project's journal. */
  sinceAnswered(): void
}

type Asked = {
  query: URLSearchParams
  /** What came with the request, as far as the route takes a body. */
  text: string
  response: ServerResponse
  /** Aborts when the caller has gone away. */
  gone: AbortSignal
}
type Route = {
  /** How many characters of a body it takes. */
  cap?: number
  /**
   * Returning undefined means that `serve` must send nothing, as when `follow` has turned the
   * response into a lasting stream.
   */
  answer(served: Served, asked: Asked): RouteAnswer | undefined | Promise<RouteAnswer | undefined>
}

/** An agent sends the files that it changed along, some of them twice. */
const HOOK_CAP = 20_000_000
const NOT_HEARD = 'this project is not one the service hears'

/**
 * A key is the method, a space and the path without its query. A route without `cap` gets an empty
 * `text`, and whatever body came is discarded.
 */
const ROUTES: Record<string, Route> = {
  'GET /v1/status': { answer: ({ status }) => ({ status: 200, body: status() }) },
  'GET /v1/events': { answer: follow },
  'POST /v1/moved': { cap: 8192, answer: moved },
  'POST /v1/ui': { cap: 65_536, answer: askPerson },
  'POST /v1/ui-done': { cap: 65_536, answer: ({ asks }, { text }) => asks.done(fieldsOf(text)) },
  'POST /v1/rescan': { answer: rescan },
  'POST /v1/stop': { answer: stop },
  'POST /v1/send': { cap: 8192, answer: sendSoon },
  'POST /v1/push': { cap: 8192, answer: ({ pushes }, { text }) => pushes.answer(fieldsOf(text)) },
  'GET /v1/tags-since': { answer: tagsSince },
  'POST /v1/run': { cap: 1_048_576, answer: runCommand },
  'POST /v1/hook-cmd': {
    cap: HOOK_CAP,
    answer: ({ service }, { text, gone }) => answerHookCommand(service, fieldsOf(text), gone),
  },
  'POST /v1/agent': { cap: 10_000, answer: ({ service }, { text }) => hearMcpSession(service, fieldsOf(text)) },
  'POST /v1/claimed': { cap: 100_000, answer: ({ service }, { text }) => keepClaim(service, fieldsOf(text)) },
  'GET /v1/agent-run': { answer: agentRun },
  'GET /v1/presence': { answer: presence },
}

/** Answers one request to the service. */
export async function serve(served: Served, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const hook = hookAsked(request)
  const { token, service } = served
  const refused = keptOut(request, hook, { token, hookKey: () => service.host.hookKey?.() })
  const { method = '', url = '' } = request
  const route = ROUTES[`${method} ${pathOf(url)}`]
  if (refused || !(route || hook)) {
    send(response, refused ?? refusal(404, `no ${method} ${pathOf(url)}`))
    // The body was not read, so it is drained here; otherwise its unread bytes would hold up the
    // connection.
    request.resume()
    return
  }
  const cap = hook ? HOOK_CAP : route?.cap
  // The request's URL is only a path, which `URL` cannot parse without a base; the host given here
  // has no other use.
  const query = new URL(url, 'http://127.0.0.1').searchParams
  const text = cap === undefined ? '' : await bodyOf(request, cap)
  if (text === undefined) return
  if (cap === undefined) request.resume()
  if (hook) {
    const answer = await answerHttpHook(service, hook, text)
    return typeof answer === 'string' ? sendJson(response, 200, answer) : send(response, answer)
  }
  const gone = new AbortController()
  // `close` also fires after a response that finished normally; the abort then comes after the
  // route has answered.
  response.on('close', () => gone.abort())
  // The route exists here: a request with neither route nor hook was refused above, and a hook has
  // already returned.
  const answer = await route!.answer(served, { query, text, response, gone: gone.signal })
  if (answer) send(response, answer)
}

function follow({ service: { host, projects }, streams }: Served, { query, response }: Asked): undefined {
  const held = [...projects.values()].map(({ p }) => ({ path: p.path, repository: p.repository }))
  const hello = { kind: 'hello', pid: process.pid, projects: held, ...host.stamp?.() } as const
  // A reader counts as able to show questions unless it says `shows=nothing`; leaving the
  // parameter out counts as yes.
  streams.open(response, hello, query.get('shows') !== 'nothing')
}

function moved({ service, streams }: Served, { text }: Asked): RouteAnswer {
  const { path, what, pid } = fieldsOf(text)
  if (typeof path !== 'string' || path === '') return refusal(400, "name the copy's path")
  const moving = { path, what: textOf(what) }
  // A missing or non-numeric `pid` becomes 0. The linked processes are told before the host acts,
  // so a throw from the host, which is swallowed below, costs them nothing.
  service.tell({ kind: 'moved', ...moving, pid: Number(pid) || 0, at: Date.now() })
  try {
    service.host.moved?.(moving.path, moving.what)
  } catch {}
  // Counted after telling, so a stream that was dropped during the write is not included.
  return fine({ told: streams.count })
}

function askPerson({ service, streams, asks }: Served, { text, gone }: Asked): RouteAnswer | Promise<RouteAnswer> {
  const { ask } = fieldsOf(text)
  if (typeof ask !== 'object' || ask === null || Array.isArray(ask)) return refusal(400, 'send an ask')
  // Without a stream that may show it, the question would reach nobody, so the caller hears so at
  // once instead of waiting.
  if (!streams.shows) return appNotOpen()
  const fields = asFields(ask)
  return asks.ask(fields, id => service.tell({ kind: 'ui', id, ask: fields, at: Date.now() }), gone)
}

function rescan(served: Served): RouteAnswer {
  served.rescan()
  return { status: 200, body: served.status() }
}

function stop({ service, stop }: Served): RouteAnswer {
  service.tell({ kind: 'stopping' })
  // Stopping waits for the next turn of the event loop, so that `serve` can send this answer
  // first.
  setImmediate(stop)
  return fine({ stopping: true })
}

function sendSoon({ service }: Served, { text }: Asked): RouteAnswer {
  const { path, account } = fieldsOf(text)
  const held = service.heardAt(path)
  if (!held?.bell.send) return refusal(404, NOT_HEARD)
  // It sends only what waits for its own sign-in.
  if (account !== undefined && !sendsFor(String(account))) return refusal(409, 'signed in as another account')
  held.bell.send()
  return fine()
}

function tagsSince({ service, sinceAnswered }: Served, { query }: Asked): RouteAnswer {
  const held = service.heardAt(query.get('path'))
  const seq = query.get('seq') ?? ''
  // Only plain digits pass: `12` is looked up as 12, while an empty value, which `Number` would
  // turn into 0, is turned away like `-1` or `1.5`. A project that is not heard, a bell without
  // `tagsSince` and a null result all end in the same 404.
  const known = /^\d+$/.test(seq) && held?.bell.tagsSince?.(Number(seq))
  if (!known) return refusal(404, 'the service cannot say; ask the vault')
  sinceAnswered()
  return fine(known)
}

function runCommand({ calls }: Served, { text, response, gone }: Asked): Promise<RouteAnswer | undefined> {
  // The callback sends an interim 102 response, which tells the caller that work goes on and
  // leaves the final answer open.
  return calls.answer(jsonOf(text), () => response.writeProcessing(), gone)
}

function agentRun({ service }: Served, { query }: Asked): RouteAnswer {
  return answerAgentRun(service, query.get('client') ?? '', query.get('session') ?? '')
}

function presence({ service }: Served, { query }: Asked): RouteAnswer {
  const held = service.heardAt(query.get('path'))
  // Until the vault has told of presence the list is empty, just as when nobody works on the
  // project.
  return held ? fine({ machines: held.presence?.machines ?? [] }) : refusal(404, NOT_HEARD)
}

/** A reader that stands still for longer than this much news is let go; it calls again. */
const UNREAD_MOST = 8 * 1024 * 1024

/** The linked processes, each of which reads every event as a line. */
type EventStreams = {
  readonly count: number
  /** Whether one of them may show the person a question. */
  readonly shows: boolean
  open(stream: ServerResponse, first: ServiceEvent, shows: boolean): void
  tell(event: ServiceEvent): void
  end(): void
}

export function eventStreams(): EventStreams {
  const streams = new Map<ServerResponse, { shows: boolean }>()

  function drop(stream: ServerResponse): void {
    streams.delete(stream)
    stream.destroy()
  }

  function write(stream: ServerResponse, line: string): void {
    try {
      stream.write(line)
      // `writableLength` is what still waits in this process for the reader. A backlog of exactly
      // 8,388,608 bytes is kept; one byte more drops the stream.
      if (stream.writableLength > UNREAD_MOST) drop(stream)
    } catch {
      drop(stream)
    }
  }

  return {
    get count() {
      return streams.size
    },
    get shows() {
      return [...streams.values()].some(({ shows }) => shows)
    },
    open(stream, first, shows) {
      stream.writeHead(200, {
        'content-type': 'application/x-ndjson',
        'cache-control': 'no-store',
        connection: 'keep-alive',
      })
      // Registering and greeting happen in one synchronous step, so no other event can get ahead
      // of the first line. The stream is registered before the write so that a failing write can
      // remove it again.
      streams.set(stream, { shows })
      stream.on('close', () => streams.delete(stream))
      stream.on('error', () => streams.delete(stream))
      write(stream, lineOf(first))
    },
    tell(event) {
      if (streams.size === 0) return
      const line = lineOf(event)
      // The line is built once for all readers. Iterating over a copy fixes who gets the event,
      // even though `write` may remove streams on the way.
      for (const stream of [...streams.keys()]) write(stream, line)
    },
    end() {
      // Unlike `drop`, this lets lines that are already buffered go out before the stream closes.
      for (const stream of streams.keys()) stream.end()
      streams.clear()
    },
  }
}

function lineOf(event: ServiceEvent): string {
  // JSON escapes line breaks inside strings, so the one added here is the only one and a reader
  // can split on it.
  return `${JSON.stringify(event)}\n`
}
