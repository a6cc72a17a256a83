import { createPublicKey, randomBytes, verify } from 'node:crypto'
import { Agent, type ClientRequestArgs } from 'node:http'
import { connect, type Socket, type TcpNetConnectOpts } from 'node:net'

/** Below this path a server signs the word that follows. */
export const PROOF_PATH = '/proof/'
export const signedWord = (word: string): Buffer => Buffer.from(`the server at this port\n${word}`)

const PROOF_MS = 10_000
const REST_MS = 30_000
const ANSWER_MOST = 4096

/**
 * Connects to a server on this machine, whose port any of its users can take once it has ended. Its tokens end with its
 * public key, and `ownKey` answers that of all other requests. Nothing is said over a connection before the other end has
 * proved to have the private one. Nobody in between can have the server answer for them: while it runs, it has the port
 * itself.
 */
export class ProvingAgent extends Agent {
  constructor(private readonly ownKey: () => string | undefined) {
    // A connection that rests must end here first: a request could meet one that the server is just closing.
    super({ keepAlive: true, timeout: REST_MS })
  }

  /** Requests share a connection when they have the same name. */
  override getName(to?: ClientRequestArgs): string {
    return `${super.getName(to)}:${this.keyFor(to)}`
  }

  override createConnection(to: ClientRequestArgs, made?: (error: Error | null, socket: Socket) => void): undefined {
    const socket = connect({ ...to, path: undefined } as TcpNetConnectOpts)
    const key = this.keyFor(to)
    if (key === undefined) {
      const error = new Error(`no key tells the server at port ${to.port} from other programs`)
      return void made?.(error, socket.destroy())
    }
    proves(socket, key).then(
      ours =>
        made?.(ours ? null : new Error(`another program answers at port ${to.port}, where the server was`), socket),
      error => made?.(error, socket),
    )
  }

  private keyFor(to: ClientRequestArgs | undefined): string | undefined {
    const { authorization } = (to?.headers ?? {}) as Record<string, unknown>
    return keyNamedBy(String(authorization)) ?? keyNamedBy(`_${this.ownKey()}`)
  }
}

/** The public key of the server that made a token, when it names one. */
export function keyNamedBy(token: string): string | undefined {
  return /_([0-9a-f]{64})$/.exec(token)?.[1]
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
