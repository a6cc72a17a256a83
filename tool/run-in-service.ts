import { spawn } from 'node:child_process'
import { fstatSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { isatty } from 'node:tty'
import { scriptEnvironment } from '../src/install/run-as-script.ts'
import { startEnvironment } from '../src/install/start-environment.ts'
import { vaultHost } from '../src/install/vault-host.ts'
import { kelmBinaryPath } from '../src/vault/engine/find-kelm.ts'
import { callEnv } from '../src/vault/service/call-environment.ts'
import { engineStamp } from '../src/vault/service/service-age.ts'
import type { CallResult, ServiceCall } from '../src/vault/service/service-host.ts'
import { listensForUs, readServiceFile, type ServiceFile } from '../src/vault/service-calls/ask-service.ts'
import { signInIdentity } from './logins.ts'
import { clearProgress, drawProgress } from './progress.ts'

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

/** What else decides how a command looks and what it finds, beside the settings of ours that go with each call. */
const SURROUNDINGS = ['HOME', 'USERPROFILE', 'APPDATA', 'XDG_DATA_HOME', 'TZ', 'LC_ALL', 'LC_TIME', 'LANG']

/**
 * The environment by which a call and the service are compared. A command that would find another home folder there,
 * or another time zone, is not for the service: it goes on in its own process.
 */
export function comparedEnvironment(env: NodeJS.ProcessEnv): Record<string, string> {
  const others = [...SURROUNDINGS.map(name => env[name] ?? ''), process.umask().toString(8)]
  return { ...callEnv(env), VELLORAN_SURROUNDINGS: others.join('|').slice(0, 4000) }
}

/** Tells how the outputs of the process are that a command is run for. */
const OUTPUTS = 'VELLORAN_HUMAN_LINES'

const TERMINAL = 'terminal'
const TOGETHER = 'together'

/** How this process's outputs are, for a command that writes for it in another process. */
function outputsHere(): string {
  return [isatty(1) && `${TERMINAL}:${process.stdout.columns || ''}`, goTogether() && TOGETHER]
    .filter(Boolean)
    .join(' ')
}

/** Whether both outputs go to one place, where their order shows. */
function goTogether(): boolean {
  try {
    // As plain numbers, two files of Windows may seem one.
    const [out, error] = [1, 2].map(output => fstatSync(output, { bigint: true }))
    return out!.dev === error!.dev && out!.ino === error!.ino
  } catch {
    return false
  }
}

/** Makes a process that runs a command for another one write as that would. What it starts writes for itself. */
export function writeForCaller(): void {
  const outputs = process.env[OUTPUTS] ?? ''
  delete process.env[OUTPUTS]
  const [, columns] = /\bterminal:(\d*)/.exec(outputs) ?? []
  if (columns !== undefined)
    Object.defineProperties(process.stdout, { isTTY: { value: true }, columns: { value: Number(columns) } })
  if (outputs.includes(TOGETHER)) process.stderr.write = process.stdout.write.bind(process.stdout)
}

/** A longer output is better written by the caller's own process. */
const OUTPUT_MOST = 32 * 1024 * 1024
/** An interrupted command ends in order, and at once; one that hangs would do so for ever, with nobody to see it. */
const END_MS = 30_000

/**
 * Runs a command of the tool for another process. It gets a process of its own: no caller's folder, token or settings can
 * reach another's work.
 */
export function runCall({ argv, cwd, env }: ServiceCall, gone: AbortSignal): Promise<CallResult> {
  const surroundings = { ...startEnvironment() }
  for (const name of Object.keys(callEnv(surroundings))) delete surroundings[name]
  const child = spawn(process.execPath, [process.argv[1]!, ...argv], {
    cwd,
    env: scriptEnvironment({ ...surroundings, ...env, [THROUGH_SERVICE]: '' }),
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  const interrupt = () => {
    child.kill('SIGINT')
    const hangs = setTimeout(() => child.kill('SIGKILL'), END_MS).unref()
    child.once('exit', () => clearTimeout(hangs))
  }
  gone.addEventListener('abort', interrupt, { once: true })
  return new Promise<CallResult>((resolve, reject) => {
    let length = 0
    const said = [child.stdout, child.stderr].map(output => {
      const chunks: Buffer[] = []
      output.on('data', (chunk: Buffer) => {
        chunks.push(chunk)
        length += chunk.length
        if (length <= OUTPUT_MOST) return
        reject(new Error('its output is too long'))
        interrupt()
      })
      return () => Buffer.concat(chunks).toString('utf8')
    })
    child.once('error', reject)
    child.once('close', (code, signal) => {
      if (code === null) reject(new Error(`it was ended (${signal})`))
      else resolve({ code, stdout: said[0]!(), stderr: said[1]!() })
    })
  }).finally(() => gone.removeEventListener('abort', interrupt))
}
