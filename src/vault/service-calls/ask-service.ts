import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { readFields } from '../../base/json-file.ts'
import { asFields, jsonOf } from '../../base/json-of.ts'
import { portOwner } from '../../base/port-owner.ts'
import { ownPidAlive, recordedPidAlive } from '../../base/process-alive.ts'
import { powerShell } from '../../base/run-program.ts'
import { isRecent } from '../../base/times.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { accountInForce, sendsFor } from '../cloud/credential.ts'

/** How the background service of a data folder is found and talked to. */
export type ServiceFile = {
  v: 1
  pid: number
  port: number
  token: string
  startedAt?: number
  build?: string
  kelm?: string | null
}

const SERVICE_FILE = 'engine-service.json'

export function serviceFileIn(folder: string): string {
  return join(folder, SERVICE_FILE)
}

/** The announcement of a data folder's service, or null. It says nothing about whether the service still runs. */
export function readServiceFile(folder: string): ServiceFile | null {
  const read = readFields(serviceFileIn(folder))
  const isWhole =
    read.v === 1 && Number.isInteger(read.pid) && Number.isInteger(read.port) && typeof read.token === 'string'
  return isWhole ? (read as ServiceFile) : null
}

/**
 * Whether the announced process still runs. Once it has crashed, its id can be another program's, and its port another
 * person's, who would be told whatever is asked of the service.
 */
export function serviceAlive({ pid, startedAt, port }: Partial<ServiceFile> & { pid: number }): boolean {
  if (!ownPidAlive(pid)) return false
  // A clock that was far behind when it started makes it older than the machine's start.
  if (typeof startedAt === 'number' && !recordedPidAlive(pid, startedAt) && !runsService(pid)) return false
  const listener = port === undefined ? undefined : portOwner(port)
  return listener === undefined || listener === process.getuid?.()
}

/**
 * Whether a process was started as a background service; null where its command line can't be read. Windows takes up to
 * a second for the answer, so that only `patiently` it is asked.
 */
export function runsService(pid: number, patiently = false, platform = process.platform): boolean | null {
  if (platform === 'win32' && !patiently) return null
  try {
    const line = commandLine(pid, platform).trim()
    // Windows says nothing of a process with more rights.
    return line === '' ? null : /\bservice run$/.test(line)
  } catch {
    return null
  }
}

function commandLine(pid: number, platform: NodeJS.Platform): string {
  if (platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
  // Loaded only here: it takes longer than all else that the quick commands load.
  const { execFileSync } = process.getBuiltinModule('node:child_process')
  const { program, args } =
    platform === 'win32'
      ? powerShell(`(Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}').CommandLine`)
      : // Without `-ww` a Mac cuts it after 79 letters.
        { program: 'ps', args: ['-ww', '-o', 'command=', '-p', String(pid)] }
  return execFileSync(program, args, { encoding: 'utf8', windowsHide: true })
}

/** The same for whoever only sends a request: where the system tells whose program listens, nothing else matters. */
export function listensForUs(service: ServiceFile): boolean {
  const listener = portOwner(service.port)
  return listener === undefined ? serviceAlive(service) : listener === process.getuid?.()
}

type ServiceAnswer = { status: number; json: unknown }

const ANSWER_MS = 3000

/** One request to the service; null when it does not answer. */
export function askService(
  service: ServiceFile,
  method: string,
  path: string,
  body?: unknown,
  timeoutMs = ANSWER_MS,
): Promise<ServiceAnswer | null> {
  const text = body === undefined ? undefined : JSON.stringify(body)
  const headers = {
    authorization: `Bearer ${service.token}`,
    ...(text !== undefined && { 'content-type': 'application/json', 'content-length': Buffer.byteLength(text) }),
  }
  return new Promise(settle => {
    const asked = request(
      { host: '127.0.0.1', port: service.port, method, path, headers, agent: false, timeout: timeoutMs },
      answer => {
        const chunks: Buffer[] = []
        answer.on('data', chunk => chunks.push(chunk))
        answer.on('error', () => settle(null))
        answer.on('end', () =>
          settle({ status: answer.statusCode ?? 0, json: jsonOf(Buffer.concat(chunks).toString('utf8')) }),
        )
      },
    )
    asked.on('timeout', () => asked.destroy())
    asked.on('close', () => settle(null))
    asked.on('error', () => settle(null))
    asked.end(text)
  })
}

export type FoundService = { file: ServiceFile; status: unknown }

/** The running service of a data folder, with its status; null when none runs. */
export async function findService(folder: string): Promise<FoundService | null> {
  const file = readServiceFile(folder)
  if (!file || !serviceAlive(file)) return null
  const answer = await askPatiently(ANSWER_MS, wait => askService(file, 'GET', '/v1/status', undefined, wait))
  return answer?.status === 200 ? { file, status: answer.json } : null
}

/** The running background service, unless it is signed in as somebody else, who may not hear and do the same. */
export async function ownService(): Promise<FoundService | null> {
  const service = await findService(vaultHost().userDataDir()).catch(() => null)
  const { account = accountInForce() } = asFields(service?.status)
  return sendsFor(String(account)) ? service : null
}

/** Has a running service look at the projects and its switches now. Without one there is nothing to do. */
export async function serviceRescan(): Promise<void> {
  const service = await findService(vaultHost().userDataDir()).catch(() => null)
  if (service) await askService(service.file, 'POST', '/v1/rescan')
}

const SILENT_MS = 60_000
export const SILENT_WAIT_MS = 250

/**
 * Asks the service, by `ask` with the time to wait. For a minute after it kept silent, everybody waits for a moment
 * only: an agent asks at each of its steps, and one step asks several things.
 */
export async function askPatiently<Answer>(
  timeoutMs: number,
  ask: (timeoutMs: number) => Promise<Answer | null>,
): Promise<Answer | null> {
  const isSilent = wasSilent()
  const waitMs = isSilent ? Math.min(SILENT_WAIT_MS, timeoutMs) : timeoutMs
  let isLate = false
  // A timer like the request's own, begun before it: by a clock, such a wait may end too soon.
  const timer = setTimeout(() => {
    isLate = true
  }, waitMs)
  const answer = await ask(waitMs)
  clearTimeout(timer)
  if (isSilent && answer !== null) forgetSilence()
  if (!isSilent && answer === null && isLate) writeFileSync(silenceFile(), '')
  return answer
}

export function wasSilent(): boolean {
  return isRecent(statSync(silenceFile(), { throwIfNoEntry: false })?.mtimeMs ?? 0, SILENT_MS)
}

/** For a service that is heard again, or a new one. */
export function forgetSilence(): void {
  rmSync(silenceFile(), { force: true })
}

/** Its time is that of the last silence. */
function silenceFile(): string {
  return join(vaultHost().userDataDir(), 'engine-service.silent')
}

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
