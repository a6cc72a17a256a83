import { randomBytes } from 'node:crypto'
import { connect, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { lineCutter } from '../../../base/line-cutter.ts'
import { SILENT_WAIT_MS, wasSilent } from '../../service-calls/ask-service.ts'
import { BROKEN_OFF, type KelmResult } from '../kelm-result.ts'
import { ownPipe, pipeProof, pipeSecret } from './pipe-address.ts'
import type { ResidentOptions } from './resident-pool.ts'
import { DONE_MARK, doneStatus } from './resident-process.ts'

const LOOK_EVERY_MS = 100
/** How often a run that goes on asks whether the serving process is still awake, and how long that may take to answer. */
const AWAKE_EVERY_MS = 5000
const AWAKE_MS = 4000
/** From this status on, the serving process did not take the run. */
const NOT_TAKEN = 2

/** Where somebody listens and answers nothing: each run would wait for its whole time. */
let asleep: string | undefined

/** Makes a run on the engines of the process that serves the pipe. No answer: it is to be made another way. */
export async function pipeCall(
  folder: string,
  args: readonly string[],
  timeoutMs: number,
  options: ResidentOptions = {},
): Promise<KelmResult | undefined> {
  const secret = pipeSecret()
  const word = randomBytes(16).toString('hex')
  const address = ownPipe()
  // Mostly it is the background service that serves the pipe.
  if (address && wasSilent() && !(await isAwake(address, SILENT_WAIT_MS))) asleep = address
  if (!address || address === asleep) return undefined
  const { mode, token, once, onLine, streamed, stopper } = options
  if (stopper?.stopped) return undefined
  return new Promise(answer => {
    const lines: string[] = []
    let heard = false
    let connected = false
    const socket = connect(address)
    const settle = (result: KelmResult | undefined): void => {
      clearTimeout(timer)
      clearInterval(watch)
      socket.destroy()
      answer(result)
    }
    const textWith = (last: string[]): string => [...lines, ...last].map(line => `${line}\n`).join('')
    const breakOff = (why: string): void => {
      const bound = once === true ? connected : once && heard
      settle(bound ? { ok: false, out: textWith([why]) } : undefined)
    }
    const timer = setTimeout(() => breakOff(`${BROKEN_OFF} (over ${Math.round(timeoutMs / 1000)} s)`), timeoutMs)
    const watch = setInterval(async () => {
      if (await isAwake(address, AWAKE_MS)) return
      asleep = address
      breakOff('the engine does not answer')
    }, AWAKE_EVERY_MS)
    const output = lineCutter(line => {
      if (!connected) return line === pipeProof(secret!, word) ? send() : settle(undefined)
      if (line.includes(DONE_MARK)) {
        const status = doneStatus(line)
        const elsewhere = status >= NOT_TAKEN && !(once && heard)
        return settle(elsewhere ? undefined : { ok: status === 0, out: textWith([]) })
      }
      heard = true
      if (!streamed) lines.push(line)
      try {
        onLine?.(line)
      } catch {}
    })
    if (stopper) stopper.onStop = () => breakOff('stopped')
    const send = () => {
      connected = true
      socket.write(`${JSON.stringify({ root: folder, args, timeoutMs, mode, token })}\n`)
    }
    socket.on('connect', () => (secret ? void socket.write(`${JSON.stringify({ prove: word })}\n`) : send()))
    socket.on('data', chunk => output.push(chunk))
    socket.on('error', () => breakOff("the engine's connection closed before it answered"))
    socket.on('close', () => breakOff("the engine's connection closed before it answered"))
  })
}

/** Whether the serving process answers at all: it refuses an empty request at once, whatever else it does. */
function isAwake(address: string, timeoutMs: number): Promise<boolean> {
  return new Promise(answer => {
    const socket = connect(address, () => socket.write('{}\n'))
    const settle = (awake: boolean): void => {
      clearTimeout(timer)
      socket.destroy()
      answer(awake)
    }
    const timer = setTimeout(() => settle(false), timeoutMs)
    socket.on('data', () => settle(true))
    // One that has ended closes the run's own connection, too.
    socket.on('error', () => settle(true))
  })
}

/** Waits until the pipe answers a connection, or the time has passed. */
export async function waitForPipe(ms: number): Promise<boolean> {
  for (const until = Date.now() + ms; Date.now() < until; await sleep(LOOK_EVERY_MS)) {
    const address = ownPipe()
    if (address && (await answers(address))) return true
  }
  return false
}

/** Whether somebody serves at a pipe's address. */
export function answers(address: string): Promise<boolean> {
  return new Promise(answer => {
    const socket: Socket = connect(address)
    const settle = (served: boolean): void => {
      socket.destroy()
      answer(served)
    }
    socket.on('connect', () => settle(true))
    socket.on('error', () => settle(false))
  })
}

export function resetForTests(): void {
  asleep = undefined
}
