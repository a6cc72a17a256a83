import { connect, type Socket } from 'node:net'
import { jsonOf } from '../../base/json-of.ts'
import type { ServiceAnswer, ServiceFile } from './ask-service.ts'

const TELL_MS = 250

/**
 * A request to the service on a bare connection, for programs that live for moments only: loading the platform's HTTP
 * client takes longer than the service's answer. Null when none comes.
 */
export function quickPost(
  service: ServiceFile,
  path: string,
  body: unknown,
  timeoutMs: number,
): Promise<ServiceAnswer | null> {
  return new Promise(resolve => {
    const chunks: Buffer[] = []
    const socket = connected(service, timeoutMs, () => resolve(null))
    socket.on('data', chunk => {
      chunks.push(chunk)
      const answer = answerIn(Buffer.concat(chunks).toString('utf8'))
      if (!answer) return
      resolve(answer)
      socket.destroy()
    })
    socket.write(requestOf(service, path, body))
  })
}

/** The same for whoever wants no answer: it is over as soon as the request is on its way. */
export function quickTell(service: ServiceFile, path: string, body: unknown): Promise<void> {
  return new Promise(resolve => {
    const socket = connected(service, TELL_MS, resolve)
    socket.write(requestOf(service, path, body), () => socket.destroy())
  })
}

function connected({ port }: ServiceFile, timeoutMs: number, closed: () => void): Socket {
  const socket = connect(port, '127.0.0.1')
  const timer = setTimeout(() => socket.destroy(), timeoutMs)
  socket.on('error', () => {})
  socket.on('close', () => {
    clearTimeout(timer)
    closed()
  })
  return socket
}

function requestOf({ port, token }: ServiceFile, path: string, body: unknown): string {
  const text = JSON.stringify(body)
  const head = [
    // The older version has the answer sent in one piece.
    `POST ${path} HTTP/1.0`,
    `host: 127.0.0.1:${port}`,
    `authorization: Bearer ${token}`,
    'content-type: application/json',
    `content-length: ${Buffer.byteLength(text)}`,
  ]
  return `${head.join('\r\n')}\r\n\r\n${text}`
}

/** The answer, once all of it has come: a part of it is no JSON. */
function answerIn(text: string): ServiceAnswer | null {
  const status = /^HTTP\/1\.\d (\d{3}) /.exec(text)?.[1]
  const json = jsonOf(text.slice(text.indexOf('\r\n\r\n') + 4))
  return status && json !== null ? { status: Number(status), json } : null
}
