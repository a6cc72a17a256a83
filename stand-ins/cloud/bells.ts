/*
 * Takes over WebSocket handshakes, keeps the open sockets as bells, and sends frames to all bells
 * in a room. A handshake goes from connect through answer to doorOf, which refuses it or gives the
 * Door that enter joins to the opened socket. From then on messages go through hear to the door,
 * while review asks each bell every second whether its holder may still listen. The set of bells
 * is the shared state: a bell gets room news while it is in there, and leave is the one way out.
 */
import { type IncomingMessage, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { leavePresence, presenceOf, sayPresence } from './agents.ts'
import { enterBoard } from './board.ts'
import type { Bells, Cloud } from './cloud-context.ts'
import { type Answer, BATCH_MOST, refuse } from './http/answer.ts'
import { isOwnHost } from './http/listener.ts'
import { bearer } from './http/routes.ts'
import { projectById } from './projects.ts'
import { type Entered, enterProject, isSignedOut, projectRefusal, readToken } from './scoped-tokens.ts'
import { accountOfCredential } from './sign-in.ts'
import { answerTagCalls } from './tags.ts'
import { badgeOf } from './teams.ts'
import { ruleFor } from './test-rules.ts'

type Bell = Door & { socket: WebSocket }

/** Commands of other processes change who may do what, too. */
const REVIEW_MS = 1000
/**
 * How long a client has to close by itself after the last word before its socket is cut.
 */
const GOODBYE_MS = 5000

/**
 * The cloud comes as a function and is asked for at each use, so that a state put in place later
 * is seen as well.
 */
export function openBells(cloud: () => Cloud): Bells {
  // With noServer the server listens on no port of its own and gets its sockets from
  // handleUpgrade; maxPayload bounds what a single message may hold.
  const server = new WebSocketServer({ noServer: true, maxPayload: BATCH_MOST })
  const bells = new Set<Bell>()

  const ringRoom = (room: string, frame: Record<string, unknown>) => {
    // The frame is turned into text once, however many bells hear it.
    const text = JSON.stringify(frame)
    for (const bell of bells) if (bell.rooms.includes(room)) bell.socket.send(text)
  }

  const review = () => {
    // A Set may lose members while it is walked, so leave can delete the bell at hand without
    // another being passed over.
    for (const bell of bells) {
      const last = bell.lastWord()
      if (!last) continue
      partFrom(bell.socket, last)
      // Leaving at once, not when the socket closes, keeps the next review from saying the last
      // word again and stops room news during the goodbye.
      leave(bell)
    }
  }
  // Without unref this timer alone would keep the process running.
  const reviews = setInterval(review, REVIEW_MS).unref()

  const leave = (bell: Bell) => {
    // Both a review and the socket's close event lead here. delete is true just the first time, so
    // `left` runs once for each bell.
    if (bells.delete(bell)) bell.left?.()
  }

  const connect: Bells['connect'] = (request, socket, head) => {
    // An error event without a listener would be thrown and could end the process, so this one is
    // set before anything is written or read.
    socket.on('error', () => socket.destroy())
    try {
      answer(request, socket, head)
    } catch (error) {
      // Whatever the checks throw becomes a 500 for this one handshake and goes no further.
      console.error(error)
      turnAway(socket, 500)
    }
  }
  const answer: Bells['connect'] = (request, socket, head) => {
    if (!isOwnHost(request)) return turnAway(socket, 421)
    if (isRefused(cloud(), request)) return turnAway(socket, 503)
    const found = doorOf(cloud(), request)
    // Turned away, the socket of a deleted project would dial for ever.
    if (found === 'gone') return server.handleUpgrade(request, socket, head, opened => partFrom(opened, GONE))
    // A Door has rooms and an Answer has none; that tells the two apart.
    if (!('rooms' in found)) return turnAway(socket, found.status, found)
    const token = readToken(cloud().state, bearer(request) ?? '')
    // The token is read once, but whether it is signed out is asked at every review, and that
    // comes before the door's own reasons. Where no token is found, the door alone decides.
    const lastWord = () => (token && isSignedOut(cloud(), token) ? ACCESS_CHANGED : found.lastWord())
    server.handleUpgrade(request, socket, head, opened => enter({ ...found, lastWord, socket: opened }))
  }
  const enter = (bell: Bell) => {
    const { socket } = bell
    const send = (frame: Record<string, unknown>) => socket.send(JSON.stringify(frame))
    // The bell joins the set before `entered` sends its first frame, so news rung from here on is
    // not missed.
    bells.add(bell)
    socket.on('message', data => {
      const text = data.toString()
      // A bare `ping` is no JSON and is answered here, before hear would drop it. The `silent`
      // switch holds back the pong but leaves the socket open.
      if (text !== 'ping') return hear(bell, text, send)
      if (!cloud().switches.bells.silent) socket.send('pong')
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => leave(bell))
    bell.entered?.(send)
    const { closeAfterMs } = cloud().switches.bells
    // null sets no limit. close() starts an orderly closing, whose close event then takes the bell
    // out of the set.
    if (closeAfterMs !== null) setTimeout(() => socket.close(), closeAfterMs)
  }

  const drop = () => {
    // The server's clients also count the sockets that were told goodbye and are no longer among
    // the bells. Cutting one raises its close event, so `left` still runs for a bell that had not
    // left.
    for (const client of server.clients) client.terminate()
  }
  const close = () => {
    // The reviews end first; drop alone cuts the sockets but leaves the reviews running for those
    // who dial in again.
    clearInterval(reviews)
    drop()
  }
  return {
    ring: (project, frame) => ringRoom(`project/${project}`, frame),
    ringPeople: (project, frame) => ringRoom(`people/${project}`, frame),
    ringBoard: (team, frame) => ringRoom(`board/${team}`, frame),
    ringRunners: (team, frame) => ringRoom(`runners/${team}`, frame),
    review,
    connect,
    drop,
    close,
  }
}

/** Takes what a client says on its socket; what is no record of a known kind is passed over. */
function hear(bell: Bell, text: string, send: (frame: Record<string, unknown>) => void): void {
  try {
    const frame = JSON.parse(text) as Frame | null
    // null is tested as well, since its typeof is `object` too. A door without `heard` ignores
    // whatever is said.
    if (typeof frame === 'object' && frame !== null) bell.heard?.(frame, send)
  } catch (error) {
    // One broken frame ends neither the socket nor the cloud.
    if (!(error instanceof SyntaxError)) console.error(error)
  }
}

/** Says the last word; the other side closes. */
function partFrom(socket: WebSocket, frame: Record<string, unknown>): void {
  // The socket of a deleted project never went through enter, so it has no error listener but this
  // one.
  socket.on('error', () => socket.terminate())
  socket.send(JSON.stringify(frame))
  setTimeout(() => socket.terminate(), GOODBYE_MS).unref()
}

/**
 * Asks the test rules as if the handshake were a plain GET, by path without its query. A rule that
 * drops or sets any status refuses it, and the caller then answers 503 whatever status the rule
 * names. Without `control` nothing is refused.
 */
function isRefused({ control }: Cloud, { headers, url = '/' }: IncomingMessage): boolean {
  const path = url.split('?')[0]!
  const rule = control && ruleFor(control, { service: 'vault', method: 'GET', path, query: {}, headers })
  return rule?.drop === true || rule?.status !== undefined
}

function turnAway(socket: Duplex, status: number, answer?: Answer): void {
  const body = JSON.stringify(answer?.json ?? { ok: false })
  // There is no response object during an upgrade, so the HTTP answer is written out by hand. The
  // length is counted in bytes, as text outside ASCII takes more bytes than characters.
  socket.end(
    `HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\ncontent-type: application/json\r\n` +
      `content-length: ${Buffer.byteLength(body)}\r\nconnection: close\r\n\r\n${body}`,
  )
}

type Frame = { kind: string } & Record<string, unknown>
type Send = (frame: Record<string, unknown>) => void

/** One holder's place at a bell: what it hears, and what it may say there. */
type Door = {
  /** Whose news it hears, by kind and id. */
  rooms: string[]
  /** The word that ends the connection, once its holder may hear no more. */
  lastWord(): Record<string, unknown> | undefined
  entered?(send: Send): void
  heard?(frame: Frame, send: Send): void
  left?(): void
}

const GONE = { kind: 'gone' }
const ACCESS_CHANGED = { kind: 'reconnect', reason: 'access', retry_after: 0 }
const SCOPE_CHANGED = { kind: 'reconnect', reason: 'scope', retry_after: 0 }

/** Where a handshake leads, or why it is refused. */
function doorOf(cloud: Cloud, request: IncomingMessage): Door | Answer | 'gone' {
  // Matching runs on the pathname, so a query string does not keep a path from fitting.
  const url = new URL(request.url ?? '/', 'http://cloud')
  const project = /^\/v1\/repositories\/([^/]+)\/doorbell$/.exec(url.pathname)?.[1]
  if (project !== undefined) return projectDoor(cloud, request, project)
  const team = /^\/v1\/teams\/([\w-]+)\/board\/bell$/.exec(url.pathname)?.[1]
  if (team !== undefined) return boardDoor(cloud, request, team)
  if (url.pathname === '/api/runners/bell') return runnersDoor(cloud, request, url.searchParams.get('team') ?? '')
  return refuse(404, 'no_route', 'no socket is served there')
}

function projectDoor(cloud: Cloud, request: IncomingMessage, id: string): Door | Answer | 'gone' {
  const entry = enterProject(cloud, { token: bearer(request), repository: id, purpose: 'read' })
  // `gone` makes answer open the socket just to say so, while the other refusals go out as plain
  // HTTP.
  if (!entry.ok) return entry.why.kind === 'deleted' ? 'gone' : projectRefusal(entry.why)
  const { project, access } = entry
  const lastWord = () => {
    const current = projectById(cloud.state, project.id)
    // A missing project and one marked as deleted end alike, with `gone`; a changed scope asks the
    // client to dial again with no wait.
    if (!current || current.deletedAt !== null) return GONE
    return current.scope === project.scope ? undefined : SCOPE_CHANGED
  }
  const door = { rooms: [`project/${project.id}`], lastWord }
  // Whoever only opened a public link learns nothing of the people at work.
  if (access.role === null) return { ...door, heard: (frame, send) => hearTags(cloud, entry, frame, send) }
  const holder = { account: entry.account.id }
  // The room `people/…` is what ringPeople reaches, so presence news goes to holders with a role
  // and not to those on a public link.
  return {
    rooms: [...door.rooms, `people/${project.id}`],
    lastWord,
    entered: send => send({ v: 1, kind: 'presence', machines: presenceOf(cloud, project) }),
    heard: (frame, send) => {
      if (frame.kind === 'presence') sayPresence(cloud, project, holder, frame, send)
      else hearTags(cloud, entry, frame, send)
    },
    left: () => leavePresence(cloud, project.id, holder),
  }
}

/** Tag calls that come over the socket count as those sent to the route, with the token that they bring. */
function hearTags(cloud: Cloud, { project }: Entered, frame: Frame, send: Send): void {
  if (frame.kind !== 'tags' || typeof frame.id !== 'string') return
  const answer = answerTagCalls(cloud, { token: String(frame.token), project: project.id, calls: frame.calls })
  if (answer) send({ v: 1, kind: 'tags-answer', id: frame.id, status: answer.status, body: answer.json })
}

function boardDoor(cloud: Cloud, request: IncomingMessage, team: string): Door | Answer {
  const entry = enterBoard(cloud, bearer(request), team)
  if ('status' in entry) return entry
  // Asked anew at each review, so a member who loses the badge or becomes a `visitor` is parted
  // from within about a second.
  const isOn = () => !['visitor', undefined].includes(badgeOf(cloud.state, team, entry.account.id))
  return { rooms: [`board/${team}`], lastWord: () => (isOn() ? undefined : ACCESS_CHANGED) }
}

function runnersDoor(cloud: Cloud, request: IncomingMessage, team: string): Door | Answer {
  const account = accountOfCredential(cloud.state, bearer(request) ?? '')
  if (!account) return refuse(401, 'signed_out', 'sign in first')
  // The credential is looked up again each time, so signing out ends the connection even while the
  // account keeps its badge in the team.
  const isSignedIn = () => accountOfCredential(cloud.state, bearer(request)!) !== undefined
  const isOn = () => isSignedIn() && badgeOf(cloud.state, team, account.id) !== undefined
  if (!isOn()) return refuse(404, 'not_found', 'no such team')
  return { rooms: [`runners/${team}`], lastWord: () => (isOn() ? undefined : ACCESS_CHANGED) }
}
