import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import type { Socket } from 'node:net'
import { type LineCutter, lineCutter } from '../../../base/line-cutter.ts'
import { dlog } from '../environment-switches.ts'
import { startable } from '../find-kelm.ts'
import { kelmEnv, LOCKED_VAR, TOKEN_VAR } from '../invocation.ts'
import type { KelmResult } from '../kelm-result.ts'
import { errorLineCutter, jsonLine } from '../output/output-lines.ts'

const RESIDENT_READY_MS = 3000
const READY_MARK = '"tagName":"kelmStdioReady"'
/** Marks the line that ends a run, on a resident's output and on the pipe. */
export const DONE_MARK = '"tagName":"kelmStdioDone"'

export type ResidentMode = 'json' | 'text'

/** From when on a call may not be made elsewhere: a resident has taken it, or a line of it was told. Never when false. */
export type Once = boolean | 'told'

/** One engine run that a resident makes. */
export type ResidentCall = {
  folder: string
  /** The line that asks for it. */
  request: string
  timeoutMs: number
  once: Once
  /** A line of it was handed over. */
  told?: boolean
  /** The caller takes the lines as they come and needs no copy of them at the end. */
  streamed: boolean
  onLine: ((line: string) => void) | undefined
  /** No answer: the run is to be made another way. */
  settle(result: KelmResult | undefined): void
  lines: string[]
  errors: string
  timer?: NodeJS.Timeout
  /** Set once the engine has told how the call ended. */
  status?: number
}

export type Resident = {
  mode: ResidentMode
  /** The projects of locked links that it was started with: it serves copies that have just these. */
  locked: string
  child: ChildProcessWithoutNullStreams
  queue: ResidentCall[]
  busy: ResidentCall | undefined
  /** Calls that wait for it to say what it can do, before they join the queue. */
  awaited: number
  /** It has said what it can do. */
  announced: boolean
  /** It opens new vault connections for each call and keeps to the folder named. */
  fresh: boolean
  /** It answers reads beside a running call. */
  takesJobs: boolean
  /** Whether it is fresh, as soon as that is known. */
  ready: Promise<boolean>
  answerReady(fresh: boolean): void
  jobs: Map<number, ResidentCall>
  errorLines: LineCutter
  /** Ends it when no run comes. */
  rest?: NodeJS.Timeout
  events: ResidentEvents
}

type ResidentEvents = { answered(): void; lost(resident: Resident, outOfTime?: boolean): void }

/** Starts an engine that stays and takes one call after another. */
export function startResident(bin: string, mode: ResidentMode, locked: string, events: ResidentEvents): Resident {
  const args = [...(mode === 'json' ? ['--json'] : []), '-P', 'service', 'run', '--stdio']
  const env = kelmEnv(locked ? { [LOCKED_VAR]: locked } : {})
  delete env[TOKEN_VAR]
  const child = spawn(...startable(bin, args), { env, windowsHide: true, stdio: 'pipe' })
  let answerReady: (fresh: boolean) => void = () => {}
  const ready = new Promise<boolean>(answer => {
    answerReady = answer
  })
  const resident: Resident = {
    mode,
    locked,
    child,
    queue: [],
    busy: undefined,
    awaited: 0,
    announced: false,
    fresh: false,
    takesJobs: false,
    ready,
    answerReady,
    jobs: new Map(),
    errorLines: errorLineCutter(line => resident.busy && tell(resident.busy, line)),
    events,
  }
  setTimeout(() => answerReady(false), RESIDENT_READY_MS).unref()
  listen(resident)
  return resident
}

function listen(resident: Resident): void {
  const { child, events } = resident
  // Joined first: a process that could not be started may have no streams, and ends this function.
  child.on('error', error => {
    dlog(`resident error pid=${child.pid} ${error}`)
    events.lost(resident)
  })
  // Text may be that of somebody's file.
  const output = lineCutter(line => residentLine(resident, line), { keepsReturns: resident.mode === 'text' })
  child.stdout.on('data', (chunk: Buffer) => output.push(chunk))
  child.stderr.setEncoding('utf8').on('data', (text: string) => hearErrors(resident, text))
  child.stdin.on('error', () => {})
  child.on('exit', (code, signal) => {
    dlog(`resident exit pid=${child.pid} code=${code} signal=${signal}`)
    events.lost(resident)
  })
  // A resident at rest keeps no process alive; a running call does, by its timer.
  child.unref()
  for (const stream of [child.stdin, child.stdout, child.stderr]) (stream as unknown as Socket).unref()
}

/** Starts the next waiting call when the resident is free. */
export function residentNext(resident: Resident): void {
  if (resident.busy) return
  const call = resident.queue.shift()
  if (!call) return
  resident.busy = call
  call.timer = setTimeout(() => resident.events.lost(resident, true), call.timeoutMs)
  resident.child.stdin.write(`${call.request}\n`)
}

function residentLine(resident: Resident, line: string): void {
  if (!resident.announced && line.includes(READY_MARK)) {
    resident.announced = true
    resident.fresh = line.includes('"freshConnections":true') && line.includes('"cwd":true')
    resident.takesJobs = line.includes('"jobs":true')
    resident.answerReady(resident.fresh)
    return
  }
  const job = /^\{"job":(\d+),/.exec(line)
  if (job) hearJob(resident, Number(job[1]), line)
  else if (resident.busy && line.includes(DONE_MARK)) hearDone(resident, resident.busy, line)
  else if (resident.busy) takeLine(resident.busy, line)
}

function hearDone(resident: Resident, call: ResidentCall, line: string): void {
  resident.events.answered()
  clearTimeout(call.timer)
  call.status = doneStatus(line)
  // What the engine wrote to its error output just before may not be there yet in this turn of the event loop, as the
  // pipes are looked at one after the other; it is in the next.
  setImmediate(() =>
    setImmediate(() => {
      if (resident.busy !== call) return
      residentFinish(resident, call)
      residentNext(resident)
    }),
  )
}

/** Settles a call that the engine has answered. */
export function residentFinish(resident: Resident, call: ResidentCall): void {
  resident.errorLines.end()
  resident.busy = undefined
  call.settle({ ok: call.status === 0, out: residentText(call) })
}

function hearJob(resident: Resident, number: number, line: string): void {
  const job = resident.jobs.get(number)
  if (job && line.includes(DONE_MARK)) endJob(resident, number, { ok: doneStatus(line) === 0, out: residentText(job) })
  else if (job) takeLine(job, line)
}

/** Makes a read beside the running call. It ends without an answer when its time is over. */
export function startJob(resident: Resident, number: number, job: ResidentCall): void {
  resident.jobs.set(number, job)
  job.timer = setTimeout(() => endJob(resident, number), job.timeoutMs)
  resident.child.stdin.write(`${job.request}\n`)
}

export function endJob(resident: Resident, number: number, result?: KelmResult): void {
  const job = resident.jobs.get(number)
  resident.jobs.delete(number)
  clearTimeout(job?.timer)
  job?.settle(result)
}

function hearErrors(resident: Resident, text: string): void {
  if (!resident.busy) return
  if (!resident.busy.streamed) resident.busy.errors += text
  if (resident.busy.onLine) resident.errorLines.push(text)
}

function takeLine(call: ResidentCall, line: string): void {
  if (!call.streamed) call.lines.push(line)
  tell(call, line)
}

export function tell(call: Pick<ResidentCall, 'onLine' | 'told'>, line: string): void {
  call.told = true
  try {
    call.onLine?.(line.endsWith('\r') ? line.slice(0, -1) : line)
  } catch {}
}

/** A call's output as a process of its own would have left it: the output, then the error output. */
export function residentText(call: ResidentCall): string {
  return (call.lines.length > 0 ? `${call.lines.join('\n')}\n` : '') + call.errors
}

/** The status that a done line tells; 1 when it can't be read. */
export function doneStatus(line: string): number {
  const { status } = (jsonLine(line)?.data ?? {}) as { status?: unknown }
  return typeof status === 'number' ? status : 1
}
