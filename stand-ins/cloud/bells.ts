import { type IncomingMessage, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Cloud } from './cloud-context.ts'
import type { Answer } from './http/answer.ts'
import { bearer, projectRefusal } from './http/routes.ts'
import { enterProject } from './project-entry.ts'
import { projectById } from './state/projects.ts'
import { ruleFor } from './test-control.ts'

/** The open notification sockets of the projects. */
export type Bells = {
  /** Sends a frame to every socket of a project. */
  ring(project: string, frame: Record<string, unknown>): void
  /** Tells the sockets whose project is gone, or whose token no longer holds. */
  review(): void
  connect(request: IncomingMessage, socket: Duplex, head: Buffer): void
  /** Cuts every connection, as a failing network does. */
  drop(): void
  close(): void
}

type Bell = { socket: WebSocket; project: string; scope: number }

/** Commands of other processes change who may do what, too. */
const REVIEW_MS = 1000
const GOODBYE_MS = 5000
const GONE = { kind: 'gone' }

export function openBells(cloud: () => Cloud): Bells {
  const server = new WebSocketServer({ noServer: true })
  const bells = new Set<Bell>()

  const ring: Bells['ring'] = (project, frame) => {
    for (const bell of bells) if (bell.project === project) bell.socket.send(JSON.stringify(frame))
  }

  const review = () => {
    for (const bell of bells) {
      const project = projectById(cloud().state, bell.project)
      if (project && project.deletedAt === null && project.scope === bell.scope) continue
      const isGone = !project || project.deletedAt !== null
      partFrom(bell.socket, isGone ? GONE : { kind: 'reconnect', reason: 'scope', retry_after: 0 })
      bells.delete(bell)
    }
  }
  const reviews = setInterval(review, REVIEW_MS).unref()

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
    if (isRefused(cloud(), request)) return turnAway(socket, 503)
    const id = /^\/v1\/repositories\/([^/?]+)\/doorbell(?:\?|$)/.exec(request.url ?? '')?.[1]
    if (id === undefined) return turnAway(socket, 404)
    const entry = enterProject(cloud(), { token: bearer(request), repository: id, purpose: 'read' })
    if (!entry.ok && entry.why.kind === 'deleted') {
      // Turned away, it would dial for ever.
      return server.handleUpgrade(request, socket, head, opened => partFrom(opened, GONE))
    }
    if (!entry.ok) return turnAway(socket, projectRefusal(entry.why).status, projectRefusal(entry.why))
    server.handleUpgrade(request, socket, head, opened => {
      const bell = { socket: opened, project: entry.project.id, scope: entry.project.scope }
      bells.add(bell)
      opened.on('message', data => {
        if (data.toString() === 'ping' && !cloud().switches.bells.silent) opened.send('pong')
      })
      opened.on('error', () => opened.terminate())
      opened.on('close', () => bells.delete(bell))
      const { closeAfterMs } = cloud().switches.bells
      if (closeAfterMs !== null) setTimeout(() => opened.close(), closeAfterMs)
    })
  }

  const drop = () => {
    for (const client of server.clients) client.terminate()
  }
  const close = () => {
    clearInterval(reviews)
    drop()
  }
  return { ring, review, connect, drop, close }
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
