import { createPublicKey, randomBytes, verify } from 'node:crypto'
import { once } from 'node:events'
import { Agent, type ClientRequestArgs, type RequestOptions } from 'node:http'
import { connect, type Socket, type TcpNetConnectOpts } from 'node:net'
import { portOwner } from './port-owner.ts'

/** Below this path a server signs the word that follows. */
export const PROOF_PATH = '/proof/'
export const signedWord = (word: string): Buffer => Buffer.from(`the server at this port\n${word}`)

const PROOF_MS = 10_000
const REST_MS = 30_000
const ANSWER_MOST = 4096

/**
 * Connects to servers on this machine, whose ports any of its users can take once a server has ended. The tokens of such
 * a server end with its public key, and go only over a connection on which the other end has proved to have the private
 * one. Nobody in between can have it answer for them: while it runs, it has the port itself. For requests that name no key
 * at all, Linux tells whose program listens.
 */
export class ProvingAgent extends Agent {
  constructor() {
    // A connection that rests must end here first: a request could meet one that the server is just closing.
    super({ keepAlive: true, timeout: REST_MS })
  }

  /** Requests share a connection when they have the same name. */
  override getName(to?: ClientRequestArgs): string {
    return `${super.getName(to)}:${keyFor(to)}`
  }

  override createConnection(to: ClientRequestArgs, made?: (error: Error | null, socket: Socket) => void): undefined {
    const socket = connect({ ...to, path: undefined } as TcpNetConnectOpts)
    const key = keyFor(to)
    const isOurs = key === undefined ? isOwnListener(socket) : proves(socket, key)
    isOurs.then(
      ours =>
        made?.(ours ? null : new Error(`another program answers at port ${to.port}, where the cloud was`), socket),
      error => made?.(error, socket),
    )
  }
}

export const provingAgent = new ProvingAgent()

/** What a request can say beside the usual: the key that the server proves where no token names one. */
export type ProvenRequest = RequestOptions & { serverKey?: string | undefined }

function keyFor(to: (ClientRequestArgs & ProvenRequest) | undefined): string | undefined {
  const { authorization } = (to?.headers ?? {}) as Record<string, unknown>
  return keyNamedBy(String(authorization)) ?? keyNamedBy(`_${to?.serverKey}`)
}

/** The public key of the server that made a token, when it names one. */
export function keyNamedBy(token: string): string | undefined {
  return /_([0-9a-f]{64})$/.exec(token)?.[1]
}

async function isOwnListener(socket: Socket): Promise<boolean> {
  await once(socket, 'connect')
  if (process.platform !== 'linux') return true
  const isOurs =
    portOwner(socket.remotePort!, socket.remoteFamily === 'IPv6' ? '::1' : '127.0.0.1') === process.getuid!()
  if (!isOurs) socket.destroy()
  return isOurs
}

function proves(socket: Socket, key: string): Promise<boolean> {
  const word = randomBytes(32).toString('hex')
  socket.write(`GET ${PROOF_PATH}${word} HTTP/1.1\r\nhost: 127.0.0.1\r\n\r\n`)
  return new Promise((settle, fail) => {
    let answer = ''
    const end = (isProved: boolean) => {
      clearTimeout(timer)
      socket.off('data', hear).off('error', fail).off('close', closed)
      if (!isProved) socket.destroy()
      settle(isProved)
    }
    const closed = () => fail(new Error('the connection was closed'))
    const hear = (piece: Buffer) => {
      answer += piece.toString('latin1')
      const [, signature] = /^HTTP\/1\.1 200 .*\r\n\r\n([0-9a-f]{128})$/s.exec(answer) ?? []
      if (signature) end(verify(null, signedWord(word), publicKey(key), Buffer.from(signature, 'hex')))
      else if (answer.length > ANSWER_MOST || !'HTTP/1.1 200 '.startsWith(answer.slice(0, 13))) end(false)
    }
    const silent = () => socket.destroy(new Error('no answer in time'))
    const timer = setTimeout(silent, PROOF_MS).unref()
    socket.on('data', hear).on('error', fail).on('close', closed)
  })
}

function publicKey(hex: string) {
  const x = Buffer.from(hex, 'hex').toString('base64url')
  return createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' })
}
