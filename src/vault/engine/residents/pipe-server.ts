import { randomBytes } from 'node:crypto'
import { lstatSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type Server, type Socket } from 'node:net'
import { dirname } from 'node:path'
import { isMainThread } from 'node:worker_threads'
import { asList, fieldsOf } from '../../../base/json-of.ts'
import { lineCutter } from '../../../base/line-cutter.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { LONGEST_TIMER_MS } from '../../../base/time-limit.ts'
import { switches } from '../environment-switches.ts'
import { hasDot } from '../vault-paths.ts'
import { hasPipePlace, ownPipe, pipeNameFile, pipeProof, socketPath, winPipeOf } from './pipe-address.ts'
import { answers } from './pipe-client.ts'
import { newStopper, poolCall, residentsStopped } from './resident-pool.ts'
import { DONE_MARK } from './resident-process.ts'

const TIMEOUT = { usual: 60_000, least: 1000, most: 600_000, longest: LONGEST_TIMER_MS }
const REFUSED = 2
const NO_RESIDENT = 3

let pipeServer: Server | undefined
let pipeSettled: Promise<boolean> | undefined
let lastRequestAt = 0
/** By which a pipe on Windows proves to be this process's. */
let ownSecret = ''

/** Serves this process's residents to the user's other processes, unless one of those does so already. */
export function startResidentPipe(): Promise<boolean> {
  // A worker cannot keep others from its socket: the mask for new files is the main thread's.
  const mayServe = switches().servesPipe && isMainThread && hasPipePlace()
  pipeSettled ??= mayServe ? claim() : Promise.resolve(false)
  return pipeSettled
}

/** When the last request came; 0 while there was none. */
export function lastPipeActivity(): number {
  return lastRequestAt
}

export function closePipeServer(): void {
  pipeServer?.close()
  pipeServer = undefined
}

function claim(): Promise<boolean> {
  process.once('exit', closePipeServer)
  return process.platform === 'win32' ? claimWindows() : claimSocket()
}

/** A socket file that nobody answers at was left by a process that is gone: it is taken over, once. */
async function claimSocket(again = true): Promise<boolean> {
  const path = socketPath()
  const refused = await listen(path)
  if (!refused) return true
  const left = madeAt(path)
  if (refused.code !== 'EADDRINUSE' || !again || ownPipe() === undefined || (await answers(path))) return false
  // Another process that found it dead, too, may have put its own there meanwhile.
  if (madeAt(path) === left) rmSync(path, { force: true })
  return claimSocket(false)
}

function madeAt(path: string): number | undefined {
  return lstatSync(path, { throwIfNoEntry: false })?.ctimeMs
}

async function claimWindows(): Promise<boolean> {
  const served = ownPipe()
  if (served && (await answers(served))) return false
  const secret = randomBytes(16).toString('hex')
  ownSecret = secret
  if (await listen(winPipeOf(secret))) return false
  const file = pipeNameFile()
  try {
    mkdirSync(dirname(file), { recursive: true })
    replaceFile(file, `${secret}\n`)
  } catch {
    closePipeServer()
    return false
  }
  process.once('exit', () => {
    try {
      if (readFileSync(file, 'utf8') === `${secret}\n`) rmSync(file)
    } catch {}
  })
  return true
}

/** Listens at an address; answers what stood in the way. Only this user may connect to the socket file. */
function listen(address: string): Promise<NodeJS.ErrnoException | undefined> {
  return new Promise(answer => {
    const starting = createServer(serve)
    starting.on('error', error => {
      if (pipeServer === starting) pipeServer = undefined
      answer(error)
    })
    const mask = process.umask(0o077)
    try {
      starting.listen(address, () => {
        pipeServer = starting
        starting.unref()
        answer(undefined)
      })
    } finally {
      process.umask(mask)
    }
  })
}

function serve(socket: Socket): void {
  const requests = lineCutter(line => {
    if (line !== '') void serveRequest(socket, line)
  })
  socket.on('data', chunk => requests.push(chunk))
  socket.on('error', () => {})
}

async function serveRequest(socket: Socket, line: string): Promise<void> {
  lastRequestAt = Date.now()
  const done = (status: number): void =>
    void (socket.writable && socket.write(`{${DONE_MARK},"data":{"status":${status}}}\n`))
  const { prove } = fieldsOf(line)
  if (typeof prove === 'string') return void socket.write(`${pipeProof(ownSecret, prove)}\n`)
  const request = readRequest(line)
  if (!request) return done(REFUSED)
  const stopper = newStopper()
  socket.once('close', stopper.stop)
  const result = await poolCall(request.folder, request.args, request.timeoutMs, {
    mode: request.mode,
    token: request.token,
    once: request.token !== undefined,
    streamed: true,
    stopper,
    onLine: text => void (socket.writable && socket.write(`${text}\n`)),
  })
  socket.off('close', stopper.stop)
  // An offline run that this process left unfinished at its end is made elsewhere.
  if (!result || (!request.token && !result.ok && residentsStopped())) return done(NO_RESIDENT)
  if (result.out && socket.writable) socket.write(result.out)
  done(result.ok ? 0 : 1)
}

type Request = {
  folder: string
  args: string[]
  timeoutMs: number
  mode: 'json' | 'text'
  token: string | undefined
}

/** A request as it may be served, or nothing. */
function readRequest(line: string): Request | undefined {
  const asked = fieldsOf(line)
  const folder = typeof asked.root === 'string' ? asked.root : ''
  const args = asList(asked.args).map(String)
  const token = /^[\w.-]{10,8192}$/.test(String(asked.token ?? '')) ? String(asked.token) : undefined
  const offline = args[0] === '--offline' && !args.includes('--remote')
  if (!folder || (!offline && !token) || !hasDot(folder)) return undefined
  const mode = asked.mode === 'text' ? 'text' : 'json'
  // Whoever saves or goes online watches over the time itself.
  const most = token || mode === 'text' ? TIMEOUT.longest : TIMEOUT.most
  const timeoutMs = Math.min(Math.max(Number(asked.timeoutMs) || TIMEOUT.usual, TIMEOUT.least), most)
  return { folder, args, timeoutMs, mode, token }
}

export function resetForTests(): void {
  closePipeServer()
  process.off('exit', closePipeServer)
  pipeSettled = undefined
}
