import { spawn } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRecent } from '../../../base/times.ts'
import { scriptEnvironment } from '../../../install/run-as-script.ts'
import { dlog, insideDesktop, switches } from '../environment-switches.ts'
import { kelmBinaryPath } from '../find-kelm.ts'
import { hasPipePlace, ownPipe } from './pipe-address.ts'
import { answers, waitForPipe } from './pipe-client.ts'
import { closePipeServer, lastPipeActivity } from './pipe-server.ts'
import { expectCall, killResidents, residentsNow } from './resident-pool.ts'

const START_EVERY_MS = 5000
const WAIT_MS = 2000
const BEAT_MS = 15_000
const LEAVE_MS = 500
/** So long without work it stays. */
const IDLE_MS = { usual: 300_000, least: 30_000, most: 3_600_000 }

/** The program that is the daemon, and nothing else: whoever starts it waits for it. */
const PROGRAM = join(import.meta.dirname, 'engine-daemon.cjs')

let starting: { at: number; served: Promise<boolean> } | undefined
let beat: NodeJS.Timeout | undefined
let leaving = false

/**
 * Starts the engine daemon when nobody serves the pipe and this process may; answers whether the pipe is served then.
 * Callers that ask while one is starting wait for the same one.
 */
export async function ensureDaemon(): Promise<boolean> {
  const { mayStartDaemon, isDaemon, residents } = switches()
  if (!mayStartDaemon || isDaemon || residents) return false
  if (starting && isRecent(starting.at, START_EVERY_MS)) return starting.served
  starting = { at: Date.now(), served: startDaemon() }
  return starting.served
}

async function startDaemon(): Promise<boolean> {
  const served = ownPipe()
  if (served && (await answers(served))) return false
  if (insideDesktop() || !hasPipePlace() || !existsSync(PROGRAM) || !kelmBinaryPath()) return false
  const env = { ...process.env, VELLORAN_KELM_RESIDENT: '1', VELLORAN_KELM_DAEMON_MAIN: '1', VELLORAN_KELM_PIPE: '1' }
  try {
    const daemon = spawn(process.execPath, [PROGRAM], {
      cwd: tmpdir(),
      env: scriptEnvironment(env),
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
    })
    daemon.on('error', () => {})
    daemon.unref()
  } catch {
    return false
  }
  return waitForPipe(WAIT_MS)
}

/**
 * The daemon's life: it ends when another process serves, when it had no work for long, or when the engine changed. An
 * engine that works is never cut off: a daemon of the old engine only takes no new work.
 */
export async function watchAsDaemon(serving: Promise<boolean>): Promise<void> {
  if (!(await serving)) return daemonExit()
  // Whoever started it looks for the pipe every now and then.
  expectCall()
  const bin = kelmBinaryPath()
  const builtAt = modifiedAt(bin)
  const idleMs = idleFrom(process.env.VELLORAN_KELM_DAEMON_IDLE_MS)
  const startedAt = Date.now()
  let stale = false
  dlog(`started; idle=${idleMs}ms bin=${bin}`)
  beat = setInterval(() => {
    const idleFor = Date.now() - Math.max(startedAt, lastPipeActivity())
    const { pids, working } = residentsNow()
    dlog(`beat: residents=${pids.length} busy=${working} idleFor=${idleFor}ms`)
    if (!stale && changed(bin, builtAt)) {
      dlog('stale binary')
      stale = true
      closePipeServer()
    }
    if (!working && (stale || idleFor > idleMs)) daemonExit()
  }, BEAT_MS)
}

export function idleFrom(text: string | undefined): number {
  return Math.min(Math.max(Number(text) || IDLE_MS.usual, IDLE_MS.least), IDLE_MS.most)
}

function changed(bin: string | null, builtAt: number): boolean {
  const now = modifiedAt(bin)
  return now !== 0 && now !== builtAt
}

/** When the engine program was last written; 0 when that can't be told. */
function modifiedAt(bin: string | null): number {
  try {
    return bin ? statSync(bin).mtimeMs : 0
  } catch {
    return 0
  }
}

function daemonExit(): void {
  if (leaving) return
  leaving = true
  const { pids } = residentsNow()
  dlog(`exit: killing ${pids.length} resident(s) [${pids.join(',')}]`)
  killResidents()
  closePipeServer()
  setTimeout(() => process.exit(0), LEAVE_MS)
}

export function resetForTests(): void {
  clearInterval(beat)
  starting = undefined
  leaving = false
}
