import { type ChildProcess, fork } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { statAt } from '../../base/files-and-folders.ts'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { scriptEnvironment } from '../../install/run-as-script.ts'
import type { FromDecoder, PictureWork } from './decoder-process.ts'
import { thumbCacheFolder } from './thumb-cache.ts'

export const JOB_TIMEOUT_MS = 60_000
/** More at once are no faster, and each of them is asked again by itself when one ends the decoder. */
const MOST_AT_ONCE = 16
// Sources and built programs alike lie three folders deep.
const PROGRAM = join(import.meta.dirname, '../../../dist/pictures/program/decoder-process.js')

/** The file that a job is about, with its time of change where the caller knows it. */
type About = { file: string; mtimeMs?: number }
type Waiting = {
  id: number
  op: keyof PictureWork
  a: unknown
  about?: About
  done(result: unknown): void
  /** It was under way when the decoder ended, and is now asked by itself. */
  solo?: boolean
  late?: NodeJS.Timeout
}

let program = PROGRAM
let decoder: ChildProcess | undefined
/** Whether the decoder has come as far as taking jobs. */
let works = false
let quitting = false
let lastId = 0
let waiting: Waiting[] = []
let suspects: Waiting[] = []
const running = new Map<number, Waiting>()
/** The files that ended the decoder, each with its time of change then. */
let blocked: Record<string, number> | undefined

/**
 * Asks the picture decoder, a process of its own: a broken picture may end it without anybody noticing. Null when there
 * is no picture to be had.
 */
export function imageOp<Op extends keyof PictureWork>(
  op: Op,
  a: Parameters<PictureWork[Op]>[0],
  about?: About,
): Promise<Awaited<ReturnType<PictureWork[Op]>> | null> {
  if (quitting || (about && isBlocked(about))) return Promise.resolve(null)
  return new Promise(done => {
    waiting.push({ id: ++lastId, op, a, about, done: done as Waiting['done'] })
    pump()
  })
}

/** The application ends: whoever waits is answered, and nothing is decoded any more. */
export function endPictureDecoder(): void {
  quitting = true
  decoder?.kill()
  for (const job of [...running.values(), ...suspects, ...waiting]) finish(job, null)
  waiting = []
  suspects = []
}

function pump(): void {
  if ([...running.values()].some(job => job.solo)) return
  if (suspects.length > 0) {
    if (running.size === 0) send(suspects.shift()!)
    return
  }
  while (running.size < MOST_AT_ONCE && waiting.length > 0) send(waiting.shift()!)
}

function send(job: Waiting): void {
  decoder ??= started()
  running.set(job.id, job)
  job.late = setTimeout(() => finish(job, null), JOB_TIMEOUT_MS).unref()
  // Whether it arrives shows in the decoder's answer or end.
  decoder.send({ id: job.id, op: job.op, a: job.a }, () => {})
}

function finish(job: Waiting, result: unknown): void {
  clearTimeout(job.late)
  running.delete(job.id)
  job.done(result)
  if (!quitting) pump()
}

function started(): ChildProcess {
  works = false
  const child = fork(program, [], {
    env: scriptEnvironment({ UV_THREADPOOL_SIZE: '16', ...process.env }),
    execArgv: [],
    // JSON would not bring bytes back as bytes.
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  child.on('message', (said: FromDecoder) => {
    if ('ready' in said) works = true
    else if (running.has(said.id)) finish(running.get(said.id)!, said.ok ? said.r : null)
  })
  child.on('exit', code => ended(child, code))
  child.on('error', () => ended(child, null))
  child.unref()
  child.channel?.unref()
  return child
}

function ended(child: ChildProcess, code: number | null): void {
  if (child !== decoder) return
  decoder = undefined
  if (quitting) return
  const inFlight = [...running.values()]
  for (const job of inFlight) {
    clearTimeout(job.late)
    running.delete(job.id)
    // A decoder that can't even start says nothing about the picture.
    if (works && !job.solo) suspects.push({ ...job, solo: true })
    else {
      if (works && job.about) block(job.about)
      job.done(null)
    }
  }
  if (!works) console.warn(`[picture decoder] could not start (code ${code})`)
  else if (inFlight.length > 0) {
    console.warn(
      `[picture decoder] stopped (code ${code}) with ${inFlight.length} in flight; asking them again one at a time`,
    )
  }
  pump()
}

function block({ file, mtimeMs = changedAt(file) }: About): void {
  blockList()[pathKey(file)] = mtimeMs
  console.warn(`[picture decoder] ${file} crashed the decoder on its own; it is not decoded again until it changes`)
  try {
    mkdirSync(dirname(blockFile()), { recursive: true })
    writeJsonAtomic(blockFile(), blockList(), { flush: false })
  } catch {
    // It holds for this run.
  }
}

function isBlocked({ file, mtimeMs }: About): boolean {
  const then = blockList()[pathKey(file)]
  return then !== undefined && then === (mtimeMs ?? changedAt(file))
}

function blockList(): Record<string, number> {
  blocked ??= asFields(readJsonOr(blockFile(), {})) as Record<string, number>
  return blocked
}

const blockFile = () => join(thumbCacheFolder(), 'decoder-blocked.json')

function changedAt(file: string): number {
  try {
    return statAt(file)?.mtimeMs ?? 0
  } catch {
    return 0
  }
}

/** Begins anew, with another decoder in place of ours where a test needs one. */
export function resetForTests(other = PROGRAM): void {
  endPictureDecoder()
  decoder = undefined
  program = other
  quitting = false
  blocked = undefined
}
