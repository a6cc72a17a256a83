import WebSocket from 'ws'
import { every } from '../../base/every.ts'
import { asFields, jsonOf } from '../../base/json-of.ts'
import { provingAgent } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { accountInForce, currentShareCredential, sendsFor } from './credential.ts'
import { vaultHttpsBase } from './origins.ts'
import { staleWaitMs } from './vault-requests.ts'
import { boardJwt, forgetBoardJwt, forgetVaultJwt, vaultJwt } from './vault-tokens.ts'

/** Where the vault tells news, and what opens that. */
export type VaultBell = Pick<DoorbellOptions, 'url' | 'token' | 'forgetToken'>

export function projectBell(repository: string): VaultBell {
  return {
    url: socketAt(`repositories/${repository}/doorbell`),
    token: () => vaultJwt(repository),
    forgetToken: () => forgetVaultJwt(repository),
  }
}

/** That of a team's board. */
export function boardBell(team: string): VaultBell {
  return {
    url: socketAt(`teams/${encodeURIComponent(team)}/board/bell`),
    token: () => boardJwt(team),
    forgetToken: () => forgetBoardJwt(team),
  }
}

function socketAt(route: string): string {
  return `${vaultHttpsBase().replace(/^http/, 'ws')}/v1/${route}`
}

const HEARTBEAT_MS = 15_000
const ASK_MS = 30_000
/** A connection that lasted this long was a good one: the next failure counts as the first. */
const HEALTHY_MS = 60_000
const RESTART_MS = 2000
const BACKOFF_MS = [5, 10, 30, 60, 120, 300].map(seconds => seconds * 1000)
const RECONNECT_MS = 500
const HANDSHAKE_MS = 30_000
/** How long after a project went it may be listened for again, as it may be brought back. */
export const GONE_MS = 30_000

export type BellMessage = { kind?: unknown } & Record<string, unknown>

export type DoorbellOptions = {
  url: string
  /** The bearer for this socket's scope, or null when none can be had now. */
  token: () => Promise<string | null>
  forgetToken: () => void
  wanted: () => boolean
  onOpen?: () => void
  /** Called with everything the socket does not handle itself. */
  onMessage: (message: BellMessage) => unknown
  heartbeatMs?: number
  WebSocketImpl?: typeof WebSocket
}

type BellAnswer = { status: number; body: unknown }

export type Doorbell = {
  readonly open: boolean
  close(): void
  /** Sends a message; false when no connection is open. */
  post(message: object): boolean
  /** Sends a request and waits for the answer of the same `id`; null when none comes. */
  ask(message: { id: string } & Record<string, unknown>, timeoutMs?: number): Promise<BellAnswer | null>
}

type Connection = {
  socket: WebSocket
  /** Who was signed in when it was dialled: the news are for nobody else. */
  account: string
  dialledAt: number
  opened: boolean
  ended: boolean
  unanswered: number
  /** Set once the vault asked for a new connection: how long to wait before it. */
  reconnectAfter?: number
}

type Ask = { settle: (answer: BellAnswer | null) => void }

/** A socket on which the vault tells its news, redialled for as long as it is wanted. */
export function openDoorbell(options: DoorbellOptions): Doorbell {
  const Socket = options.WebSocketImpl ?? WebSocket
  const asks = new Map<string, Ask>()
  let connection: Connection | undefined
  let closedForGood = false
  let failures = 0
  let redial: NodeJS.Timeout | undefined
  let stopBeating = () => {}

  const unwanted = () => closedForGood || !options.wanted()
  const isOpen = () => connection?.opened === true && !connection.ended

  async function dial(): Promise<void> {
    clearTimeout(redial)
    if (unwanted()) return
    const account = accountInForce()
    const token = await Promise.resolve()
      .then(options.token)
      .catch(() => null)
    if (unwanted()) return
    const socket = token === null ? null : connect(token)
    if (!socket) {
      failures++
      const delay = doorbellRestartDelay(failures)
      // Without a sign-in nobody was asked, and somebody may sign in soon.
      planRedial(jittered(token === null && currentShareCredential() === '' ? Math.min(delay, HEARTBEAT_MS) : delay))
      return
    }
    const dialled: Connection = { socket, account, dialledAt: Date.now(), opened: false, ended: false, unanswered: 0 }
    connection = dialled
    socket.on('open', () => opened(dialled))
    socket.on('message', (data, binary) => !binary && heard(dialled, String(data)))
    socket.on('close', () => ended(dialled))
    socket.on('error', () => ended(dialled))
  }

  function connect(token: string): WebSocket | null {
    const agent = options.url.startsWith('ws:') && { agent: provingAgent }
    try {
      return new Socket(options.url, { headers: signedHeaders(token), handshakeTimeout: HANDSHAKE_MS, ...agent })
    } catch {
      return null
    }
  }

  function planRedial(ms: number): void {
    redial = setTimeout(() => void dial(), ms).unref()
  }

  function opened(now: Connection): void {
    if (now.ended) return
    now.opened = true
    stopBeating = every(options.heartbeatMs ?? HEARTBEAT_MS, () => beat(now))
    quietly(() => options.onOpen?.())
  }

  /** Ends a connection of somebody who is no longer signed in. */
  function isForeign(now: Connection): boolean {
    if (sendsFor(now.account)) return false
    now.reconnectAfter = RECONNECT_MS
    hangUp(now, 1000, 'signed in anew')
    return true
  }

  function beat(now: Connection): void {
    if (isForeign(now)) return
    if (now.unanswered >= 2) {
      hangUp(now, 4000, 'the heartbeat went unanswered')
      return
    }
    now.unanswered++
    quietly(() => now.socket.send('ping'))
  }

  function heard(now: Connection, text: string): void {
    if (now.ended || isForeign(now)) return
    if (text === 'pong') {
      now.unanswered = 0
      return
    }
    const value = jsonOf(text)
    if (typeof value !== 'object' || value === null) return
    const message = asFields(value)
    if (message.kind === 'tags-answer') {
      const answer = { status: Number(message.status), body: message.body }
      asks.get(String(message.id))?.settle(answer)
    } else if (message.kind === 'reconnect') {
      quietly(options.forgetToken)
      const scopeMoved = message.reason === 'scope' || message.reason === 'access'
      now.reconnectAfter = scopeMoved ? staleWaitMs(message.retry_after) : RECONNECT_MS
      hangUp(now, 1000, 'reconnecting')
    } else if (message.kind === 'gone') {
      closedForGood = true
      // With its last token the next socket would only hear the same again.
      quietly(options.forgetToken)
      void passOn(message)
      hangUp(now, 1000, 'gone')
    } else {
      void passOn(message)
    }
  }

  /** What a listener fails at, at once or later, concerns that message alone. */
  async function passOn(message: BellMessage): Promise<void> {
    try {
      await options.onMessage(message)
    } catch {}
  }

  /** Counts the connection as ended at once: a dead peer would answer the closing only after a long wait. */
  function hangUp(now: Connection, code: number, reason: string): void {
    quietly(() => now.socket.close(code, reason))
    ended(now)
  }

  function ended(now: Connection): void {
    if (now.ended) return
    now.ended = true
    stopBeating()
    for (const { settle } of [...asks.values()]) settle(null)
    if (unwanted()) return
    const asked = now.reconnectAfter
    if (asked !== undefined) {
      failures = 0
      planRedial(asked > RECONNECT_MS ? asked + Math.random() * 500 : jittered(asked))
      return
    }
    if (!now.opened) quietly(options.forgetToken)
    failures = nextDoorbellFailures(failures, Date.now() - now.dialledAt)
    planRedial(jittered(doorbellRestartDelay(failures)))
  }

  function post(message: object): boolean {
    if (!isOpen() || isForeign(connection!)) return false
    return quietly(() => connection?.socket.send(JSON.stringify(message)))
  }

  function ask(message: { id: string }, timeoutMs = ASK_MS): Promise<BellAnswer | null> {
    return new Promise(resolve => {
      const waiting: Ask = {
        settle(answer) {
          clearTimeout(limit)
          if (asks.get(message.id) === waiting) asks.delete(message.id)
          resolve(answer)
        },
      }
      const limit = setTimeout(() => waiting.settle(null), timeoutMs).unref()
      asks.set(message.id, waiting)
      if (!post(message)) waiting.settle(null)
    })
  }

  function close(): void {
    closedForGood = true
    clearTimeout(redial)
    if (connection && !connection.ended) hangUp(connection, 1000, 'closed by the app')
  }

  setImmediate(() => void dial())
  return {
    get open() {
      return isOpen()
    },
    close,
    post,
    ask,
  }
}

/** How long to wait before the next dial, given the connections that failed in a row. */
export function doorbellRestartDelay(failures: number): number {
  return failures <= 0 ? RESTART_MS : BACKOFF_MS[Math.min(failures, BACKOFF_MS.length) - 1]!
}

export function nextDoorbellFailures(failures: number, livedMs: number): number {
  return livedMs >= HEALTHY_MS ? 0 : failures + 1
}

/** Between half a delay and the whole, so that many clients do not return in one moment. */
export function jittered(delay: number, random: () => number = Math.random): number {
  return Math.round(delay / 2 + random() * (delay / 2))
}

/** Runs what must not stop the socket; tells whether it went well. */
function quietly(step: () => void): boolean {
  try {
    step()
    return true
  } catch {
    return false
  }
}
