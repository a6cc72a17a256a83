import { type IncomingMessage, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { type Door, doorOf, type Frame, GONE } from './bell-doors.ts'
import type { Bells, Cloud } from './cloud-context.ts'
import type { Answer } from './http/answer.ts'
import { BATCH_MOST } from './http/batch.ts'
import { isOwnHost } from './http/own-host.ts'
import { ruleFor } from './test-rules.ts'

type Bell = Door & { socket: WebSocket }

/** Commands of other processes change who may do what, too. */
const REVIEW_MS = 1000
const GOODBYE_MS = 5000

export function openBells(cloud: () => Cloud): Bells {
  const server = new WebSocketServer({ noServer: true, maxPayload: BATCH_MOST })
  const bells = new Set<Bell>()

  const ringRoom = (room: string, frame: Record<string, unknown>) => {
    const text = JSON.stringify(frame)
    for (const bell of bells) if (bell.rooms.includes(room)) bell.socket.send(text)
  }

  const review = () => {
    for (const bell of bells) {
      const last = bell.lastWord()
      if (!last) continue
      partFrom(bell.socket, last)
      leave(bell)
    }
  }
  const reviews = setInterval(review, REVIEW_MS).unref()

  const leave = (bell: Bell) => {
    if (bells.delete(bell)) bell.left?.()
  }

  const connect: Bells['connect'] = (request, socket, head) => {
    socket.on('error', () => socket.destroy())
    try {
      answer(request, socket, head)
    } catch (error) {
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
    if (!('rooms' in found)) return turnAway(socket, found.status, found)
    server.handleUpgrade(request, socket, head, opened => enter({ ...found, socket: opened }))
  }
  const enter = (bell: Bell) => {
    const { socket } = bell
    const send = (frame: Record<string, unknown>) => socket.send(JSON.stringify(frame))
    bells.add(bell)
    socket.on('message', data => {
      const text = data.toString()
      if (text !== 'ping') return hear(bell, text, send)
      if (!cloud().switches.bells.silent) socket.send('pong')
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => leave(bell))
    bell.entered?.(send)
    const { closeAfterMs } = cloud().switches.bells
    if (closeAfterMs !== null) setTimeout(() => socket.close(), closeAfterMs)
  }

  const drop = () => {
    for (const client of server.clients) client.terminate()
  }
  const close = () => {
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
    if (typeof frame === 'object' && frame !== null) bell.heard?.(frame, send)
  } catch (error) {
    // One broken frame ends neither the socket nor the cloud.
    if (!(error instanceof SyntaxError)) console.error(error)
  }
}

/** Says the last word; the other side closes. */
function partFrom(socket: WebSocket, frame: Record<string, unknown>): void {
  socket.on('error', () => socket.terminate())
  socket.send(JSON.stringify(frame))
  setTimeout(() => socket.terminate(), GOODBYE_MS).unref()
}

function isRefused({ control }: Cloud, { headers, url = '/' }: IncomingMessage): boolean {
  const path = url.split('?')[0]!
  const rule = control && ruleFor(control, { service: 'vault', method: 'GET', path, query: {}, headers })
  return rule?.drop === true || rule?.status !== undefined
}

function turnAway(socket: Duplex, status: number, answer?: Answer): void {
  const body = JSON.stringify(answer?.json ?? { ok: false })
  socket.end(
    `HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\ncontent-type: application/json\r\n` +
      `content-length: ${Buffer.byteLength(body)}\r\nconnection: close\r\n\r\n${body}`,
  )
}
