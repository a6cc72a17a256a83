import { connect, type Socket } from 'node:net'
import { isatty } from 'node:tty'
import { vaultHost } from '../src/install/vault-host.ts'
import { kelmBinaryPath } from '../src/vault/engine/find-kelm.ts'
import { engineStamp } from '../src/vault/service/service-age.ts'
import { listensForUs, readServiceFile, type ServiceFile } from '../src/vault/service-calls/service-file.ts'
import { clearProgress, drawProgress } from './answers/progress-line.ts'
import { comparedEnvironment } from './compared-environment.ts'
import { OUTPUTS, outputsHere } from './outputs.ts'
import { signInIdentity } from './sign-in/sign-in-identity.ts'

/** So long a command waits for its turn in the service before it runs here. */
const TURN_MS = 1000
/** After this long a person wants to see that something goes on. */
const SILENT_MS = 300

/** Set to 1, it has the background service run commands that save: a command by itself is as soon done, and costs less. */
export const THROUGH_SERVICE = 'VELLORAN_THIN'

/** When a call began that the service, now gone, had taken on: the command may have done its work there already. */
export const BROKEN_OFF = 'VELLORAN_CALL_BROKEN_OFF'

const CLOSING_BRACE = '}'.charCodeAt(0)

type Done = { code: number; stdout: string; stderr: string }

/**
 * Has the background service run a command. Undefined when this process has to run it: without a service, when another
 * command holds it up, or when it would run differently there.
 */
export async function askService(words: string[]): Promise<Done | undefined> {
  const service = readServiceFile(vaultHost().userDataDir())
  if (!service) return undefined
  // The service takes the connection while this process looks whose it is.
  const socket = connect(service.port, '127.0.0.1')
  socket.on('error', () => {})
  if (!listensForUs(service)) socket.destroy()
  else await new Promise(resolve => socket.once('connect', resolve).once('close', resolve))
  if (socket.destroyed) return undefined
  const engine = kelmBinaryPath()
  const call = {
    argv: words,
    cwd: process.cwd(),
    env: { ...comparedEnvironment(process.env), [OUTPUTS]: outputsHere() },
    dataDir: vaultHost().userDataDir(),
    engine: engine ?? undefined,
    identity: signInIdentity(process.env).identity,
    ...engineStamp(engine),
  }
  const answer = await answerTo(socket, JSON.stringify(call), service)
  return answer?.ok === true ? (answer as Done & { ok: true }) : undefined
}

/**
 * Asks on a bare connection: loading the platform's HTTP client takes longer than the whole call. The service says
 * first when it begins with the command.
 */
function answerTo(
  socket: Socket,
  body: string,
  { port, token }: ServiceFile,
): Promise<Record<string, unknown> | undefined> {
  return new Promise<Record<string, unknown> | undefined>(resolve => {
    const chunks: Buffer[] = []
    const began = Date.now()
    const notNow = setTimeout(() => socket.destroy(), TURN_MS)
    let sign: NodeJS.Timeout | undefined
    socket.on('data', chunk => {
      chunks.push(chunk)
      clearTimeout(notNow)
      sign ??= isatty(2) ? setTimeout(() => drawProgress('working'), SILENT_MS) : undefined
      // The connection's end comes a moment after that of the answer.
      const answer = chunk.at(-1) === CLOSING_BRACE && bodyIn(Buffer.concat(chunks).toString('utf8'))
      if (!answer) return
      clearTimeout(sign)
      resolve(answer)
    })
    socket.on('close', () => {
      clearTimeout(notNow)
      clearTimeout(sign)
      const answer = bodyIn(Buffer.concat(chunks).toString('utf8'))
      if (!answer && chunks.length > 0) process.env[BROKEN_OFF] = String(began)
      resolve(answer)
    })
    const head = [
      'POST /v1/run HTTP/1.1',
      `host: 127.0.0.1:${port}`,
      `authorization: Bearer ${token}`,
      `content-length: ${Buffer.byteLength(body)}`,
      'connection: close',
    ]
    socket.write(`${head.join('\r\n')}\r\n\r\n${body}`)
  }).finally(clearProgress)
}

/** The JSON behind the last head of an answer. */
function bodyIn(text: string): Record<string, unknown> | undefined {
  try {
    return JSON.parse(text.slice(text.indexOf('\r\n\r\n{') + 4))
  } catch {
    return undefined
  }
}
