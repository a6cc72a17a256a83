import { readFileSync } from 'node:fs'
import type { Agent, ClientRequest, IncomingMessage, request as RequestTo } from 'node:http'
import { join } from 'node:path'
import {
  type Ask,
  type Frame,
  frame,
  type Refusal,
  readFrames,
  sendFrames,
  TRANSFER_PREFIX,
} from '../../store/frames.ts'

/** A vault as one run reaches it: its address, and the run's own token. */
export type Connection = {
  /** `velloran://<host>` or `vellorans://<host>`. */
  address: string
  token: string | undefined
  /** Where the successors of a token lie that ends during a long run. */
  successors: string | undefined
  agent: Agent | undefined
  patience: Patience
}

/**
 * How long refused connections are tried again, how long a connection may take that nobody answers, and how long the
 * line may then be still.
 */
export type Patience = { refusedMs: number; silentMs: number; stillMs: number }
const PATIENCE: Patience = { refusedMs: 2000, silentMs: 11_000, stillMs: 10 * 60_000 }

export class VaultRefused extends Error {
  constructor(readonly why: Refusal) {
    super(why.kind)
  }
}

/** The vault did not answer, or the line broke. */
export class VaultSilent extends Error {}

export function connect(
  address: string,
  token: string | undefined,
  successors: string | undefined,
  patience = PATIENCE,
): Connection {
  return { address, token, successors, agent: undefined, patience }
}

export function disconnect(connection: Connection): void {
  connection.agent?.destroy()
}

/** Sends a request with what it brings, and answers the frames that come back; it fails when they do not come whole. */
export async function* askVault(
  connection: Connection,
  what: string,
  question: Ask,
  frames: Iterable<Buffer> = [],
): AsyncGenerator<Frame> {
  const answer = await openAnswer(connection, what, question, frames)
  if (answer.statusCode !== 200) throw await refusalIn(answer)
  let isWhole = false
  try {
    for await (const one of readFrames(answer)) {
      if (one.head.kind === 'fault') throw new VaultRefused({ kind: 'other', message: one.head.message })
      if (one.head.kind === 'end') isWhole = true
      else yield one
    }
  } catch (error) {
    throw error instanceof VaultRefused ? error : new VaultSilent((error as Error).message)
  }
  if (!isWhole) throw new VaultSilent('the answer broke off')
}

async function openAnswer(
  connection: Connection,
  what: string,
  question: Ask,
  frames: Iterable<Buffer>,
): Promise<IncomingMessage> {
  const until = Date.now() + connection.patience.refusedMs
  for (;;) {
    const { request, answer } = await openRequest(connection, what)
    try {
      await connected(request, connection.patience.silentMs)
    } catch (error) {
      if (Date.now() >= until) throw new VaultSilent((error as Error).message)
      await new Promise(resolve => setTimeout(resolve, 250))
      continue
    }
    // The answer may come before all was sent: a refusal does.
    sendAll(request, question, frames).catch(error => request.destroy(error))
    return answer
  }
}

/** Loaded by the first request: most runs are offline, and start sooner without it. */
async function webOf(isSecure: boolean): Promise<{ newAgent: () => Agent; request: typeof RequestTo }> {
  if (isSecure) {
    const { Agent, request } = await import('node:https')
    return { newAgent: () => new Agent({ keepAlive: true }), request }
  }
  const { ProvingAgent } = await import('../../../src/base/server-proof.ts')
  const newAgent = () => new ProvingAgent(() => process.env.VELLORAN_CLOUD_KEY)
  return { newAgent, request: (await import('node:http')).request }
}

async function openRequest(
  connection: Connection,
  what: string,
): Promise<{ request: ClientRequest; answer: Promise<IncomingMessage> }> {
  const url = `${connection.address.replace(/^velloran/, 'http')}${TRANSFER_PREFIX}${what}`
  const token = currentToken(connection)
  const { newAgent, request: send } = await webOf(url.startsWith('https:'))
  connection.agent ??= newAgent()
  const request = send(url, {
    method: 'POST',
    agent: connection.agent,
    headers: { 'content-type': 'application/octet-stream', ...(token ? { authorization: `Bearer ${token}` } : {}) },
  })
  const answer = new Promise<IncomingMessage>((resolve, reject) => {
    request.on('response', resolve)
    request.on('error', error => reject(new VaultSilent(error.message)))
    request.on('close', () => reject(new VaultSilent('the line was closed')))
    request.setTimeout(connection.patience.stillMs, () => request.destroy(new Error('the vault fell silent')))
  })
  answer.catch(() => undefined)
  return { request, answer }
}

function connected(request: ClientRequest, silentMs: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const silence = setTimeout(() => request.destroy(new Error('no answer')), silentMs)
    const settle = (done: () => void) => {
      clearTimeout(silence)
      done()
    }
    request.on('error', error => settle(() => reject(error)))
    request.on('socket', socket => {
      if (socket.connecting) socket.once('connect', () => settle(resolve))
      else settle(resolve)
    })
    request.flushHeaders()
  })
}

async function sendAll(request: ClientRequest, question: Ask, frames: Iterable<Buffer>): Promise<void> {
  request.write(frame({ kind: 'answer' }, JSON.stringify(question)))
  if (await sendFrames(request, frames)) request.end()
}

async function refusalIn(answer: IncomingMessage): Promise<Error> {
  const chunks: Buffer[] = []
  for await (const chunk of answer as AsyncIterable<Buffer>) chunks.push(chunk)
  const text = Buffer.concat(chunks).toString()
  try {
    const why = JSON.parse(text) as Refusal
    if (typeof why.kind === 'string') return new VaultRefused(why)
  } catch {
    // Something before the vault answered in its place.
  }
  const { statusCode = 0 } = answer
  if (text.includes('token_stale')) return new VaultRefused({ kind: 'token_stale', message: text.slice(0, 400) })
  if (statusCode === 401) return new VaultRefused({ kind: 'unauthenticated' })
  // A page to sign in at is a guest network's: the vault sends nobody elsewhere.
  const isElsewhere = statusCode >= 300 && statusCode < 400
  if (statusCode >= 500 || statusCode === 429 || isElsewhere) return new VaultRefused({ kind: 'busy' })
  return new VaultRefused({ kind: 'other', message: `the vault answered ${statusCode}` })
}

/** The token to send now: near its end, the one that was left for it, and so along the chain. */
function currentToken(connection: Connection): string | undefined {
  while (connection.token !== undefined && connection.successors !== undefined && endsSoon(connection.token)) {
    const next = successorOf(connection.token, connection.successors)
    if (next === undefined || next === connection.token) break
    connection.token = next
  }
  return connection.token
}

function endsSoon(token: string): boolean {
  try {
    const { exp } = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()) as { exp?: unknown }
    return typeof exp === 'number' && exp * 1000 < Date.now() + 60_000
  } catch {
    return false
  }
}

function successorOf(token: string, folder: string): string | undefined {
  const name = Buffer.from(token.split('.')[2] ?? '', 'base64url')
    .subarray(0, 16)
    .toString('hex')
  try {
    return readFileSync(join(folder, name), 'utf8').trim() || undefined
  } catch {
    return undefined
  }
}
