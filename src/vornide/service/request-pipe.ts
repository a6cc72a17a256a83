import { setTimeout as pause } from 'node:timers/promises'
import { every } from '../../base/every.ts'
import { paced } from '../../base/pace.ts'
import { within } from '../../base/time-limit.ts'
import { emitPhase } from './phases.ts'
import type { Answer } from './pipe.ts'
import { type Outcome, openPipe, type Pipe, type Request, shown } from './pipe.ts'
import { engineProcess, startVornideService } from './service-control.ts'
import { surroundings } from './surroundings.ts'

const SLOW_MS = 25
const BETWEEN_ATTEMPTS_MS = 500
const HANDSHAKE_TIMEOUT_MS = 20_000
const SERVICE_START_MS = 2000
const HEARTBEAT_MS = 60_000
const RECONNECT_FIRST_MS = 5000
const RECONNECT_MAX_MS = 60_000

let vornidePipe: Pipe | undefined
let vornideFileCount = 0
/** The only attempt to connect that is under way; whoever wants another one takes its outcome. */
let vornideConnectPromise: Promise<boolean> | undefined
let vornideRecovering = false
let vornideReconnectTimer: NodeJS.Timeout | undefined
let vornideStartRequested = false
let endBeat: (() => void) | undefined

/**
 * Asks the search service, connecting again first where the connection was lost: the limit is for both. The answer may hold
 * an `error`.
 */
export async function vornideSend(request: Request, limitMs = 10_000): Promise<Answer> {
  const until = performance.now() + paced(limitMs)
  if (!isVornideReady()) await within(ensureVornideConnected(), paced(limitMs))
  if (!vornidePipe?.live) throw new Error('Vornide not ready (lazy reconnect failed)')
  const [behind, begun] = [vornidePipe.waiting, performance.now()]
  const answer = await vornidePipe.ask(request, Math.max(1, until - begun))
  const ms = Math.round(performance.now() - begun)
  const facts = () => `(queuedBehind=${behind}, respBytes=${JSON.stringify(answer).length})`
  if (ms > SLOW_MS) console.log(`[Vornide][slow] ${request.cmd} took ${ms}ms ${facts()}`)
  return answer
}

/** The same for what can wait until the next time: nothing at once without a connection, and nothing on a failure. */
export async function askIfReady(request: Request, limitMs: number): Promise<Answer | undefined> {
  return vornidePipe?.live ? vornidePipe.ask(request, paced(limitMs)).catch(() => undefined) : undefined
}

/** Whether the service answers now; never off Windows. */
export function isVornideReady(): boolean {
  return vornidePipe?.live ?? false
}

/** The files in the service's index when it last became ready. */
export function getVornideFileCount(): number {
  return vornideFileCount
}

/** Connects with so many attempts, half a second apart, unless somebody has done so meanwhile. */
export function connectVornidePipe(most = 60): Promise<boolean> {
  if (isVornideReady()) return Promise.resolve(true)
  vornideConnectPromise ??= attempts(most).finally(() => {
    vornideConnectPromise = undefined
  })
  return vornideConnectPromise
}

/** Whether somebody is at it already. */
export function isConnecting(): boolean {
  return vornideConnectPromise !== undefined || vornideRecovering
}

/** From now on a lost service is looked for again. */
export function wantService(): void {
  vornideStartRequested = true
}

/** Lets go of the connection. The service itself keeps running. */
export function dropVornidePipe(): void {
  const pipe = vornidePipe
  vornidePipe = undefined
  pipe?.drop()
  endBeat?.()
  endBeat = undefined
}

async function attempts(most: number): Promise<boolean> {
  for (let attempt = 1; attempt <= most; attempt++) {
    if (attempt > 1) await pause(paced(BETWEEN_ATTEMPTS_MS))
    const outcome = await attemptOnce(`${attempt}/${most}`)
    if (outcome !== 'failed') return outcome === 'ready'
  }
  console.log(`[Vornide] Pipe connection timeout after ${most} attempts`)
  return false
}

function attemptOnce(attempt: string): Promise<Outcome> {
  const pipe = openPipe({
    tag: '[Vornide]',
    handshakeMs: HANDSHAKE_TIMEOUT_MS,
    words: {
      silent: () => `No handshake answer in ${HANDSHAKE_TIMEOUT_MS}ms (attempt ${attempt}), retrying`,
      unexpected: 'Expected auth challenge or ready, got',
      unasked: 'WARNING: received data with empty queue',
      unparsed: (why, line) => `WARNING: failed to parse pipe data: ${why}, raw: ${line}`,
      error: ({ message, code }, { seconds }) => `Pipe ERROR after ${seconds}s uptime, ${message} (code=${code})`,
    },
    lost: 'Vornide pipe lost',
    late: 'Vornide response timeout',
    invalid: 'Invalid JSON from Vornide',
    opened() {
      vornidePipe = pipe
      console.log(`[Vornide] Connected to pipe (attempt ${attempt})`)
      emitPhase('pipe_connected')
    },
    challenged() {
      console.log('[Vornide] The service asks who we are')
      emitPhase('authorizing')
    },
    ready(line, wasChallenged) {
      endBeat ??= every(HEARTBEAT_MS, beat)
      vornideFileCount = Number(line.fileCount) || 0
      const how = wasChallenged ? 'Ready' : 'Ready (no-auth)'
      console.log(
        `[Vornide] ${how}: ${vornideFileCount.toLocaleString()} files${line.watcher === true ? ' (live)' : ''}`,
      )
      if (wasChallenged) emitPhase('ready')
    },
    heard(line) {
      if (line.error !== 'auth_denied') return undefined
      console.log(`[Vornide] Auth DENIED: ${line.reason ?? 'unknown'}`)
      emitPhase('failed')
      return 'denied'
    },
    gone(wasReady, hadError) {
      if (vornidePipe !== pipe) return
      vornidePipe = undefined
      const { seconds, bytes, sent, heard, waiting, rest } = pipe.facts()
      const counts = `${bytes} bytes recv, ${sent} sent, ${heard} responses, queue=${waiting}`
      if (!wasReady) return console.log(`[Vornide] Pipe closed (not ready, hadError=${hadError}, uptime=${seconds}s)`)
      console.log(`[Vornide] Pipe CLOSED unexpectedly after ${seconds}s, hadError=${hadError}`)
      console.log(`[Vornide]   stats: ${counts}`)
      console.log(`[Vornide]   buffer leftover: ${rest.length} chars${rest && `, "${shown(rest)}"`}`)
      void engineProcess().then(found => {
        console.log(`[Vornide]   process check: ${found === undefined ? 'could not query' : found || 'NOT FOUND'}`)
      })
      void recoverVornidePipe(waiting)
    },
  })
  return pipe.outcome
}

function beat(): void {
  if (!vornidePipe?.live) return
  const { seconds, bytes, sent, heard, waiting } = vornidePipe.facts()
  const counts = `bytes=${bytes}, sent=${sent}, recv=${heard}, queue=${waiting}`
  console.log(`[Vornide] heartbeat: up=${seconds}s, ${counts}`)
}

/** After a loss: connects again, or else starts the service and connects then, or else tries from time to time. */
async function recoverVornidePipe(waiting: number): Promise<void> {
  if (vornideRecovering) return console.log('[Vornide] Recovery already in progress, skipping')
  vornideRecovering = true
  console.log('[Vornide] ═══ RECOVERY START ═══')
  console.log(`[Vornide] Flushing ${waiting} pending callbacks`)
  try {
    console.log(`[Vornide] ═══ ${await recovery()} ═══`)
  } catch (error) {
    console.log(`[Vornide] ═══ RECOVERY FAILED (error: ${(error as Error).message}) ═══`)
  }
  vornideRecovering = false
  if (isVornideReady()) return
  emitPhase('waiting_for_pipe')
  scheduleReconnect(RECONNECT_FIRST_MS)
}

async function recovery(): Promise<string> {
  const found = await engineProcess()
  const alive = found === undefined ? 'Could not check process status' : `Process alive? ${found || 'NOT FOUND'}`
  console.log(`[Vornide] ${alive}`)
  console.log('[Vornide] Attempting quick reconnect (10 attempts)...')
  if (await connectVornidePipe(10)) return 'RECOVERED (quick reconnect)'
  console.log('[Vornide] Quick reconnect failed, restarting service...')
  const started = await startVornideService()
  console.log(`[Vornide] Service start result: ${started}`)
  if (!started) return 'RECOVERY FAILED (service start failed)'
  console.log('[Vornide] Waiting 2s for startup...')
  await pause(paced(SERVICE_START_MS))
  console.log('[Vornide] Attempting reconnect after restart (30 attempts)...')
  return (await connectVornidePipe(30)) ? 'RECOVERED (restart)' : 'RECOVERY FAILED (no pipe after restart)'
}

/** Tries once after the delay, and then after twice the delay each time, up to a minute. */
function scheduleReconnect(delay: number): void {
  if (isVornideReady() || vornideReconnectTimer) return
  const wait = Math.min(RECONNECT_MAX_MS, Math.max(RECONNECT_FIRST_MS, delay))
  vornideReconnectTimer = setTimeout(tryAgain, paced(wait), wait).unref()
}

async function tryAgain(waited: number): Promise<void> {
  vornideReconnectTimer = undefined
  if (isVornideReady() || isConnecting()) return scheduleReconnect(waited)
  const next = Math.min(RECONNECT_MAX_MS, waited * 2)
  console.log(`[Vornide] background reconnect: trying (next delay ${next}ms)`)
  if (await connectVornidePipe(4)) console.log('[Vornide] ═══ RECOVERED (background reconnect) ═══')
  scheduleReconnect(next)
}

/** Whoever looks at the service while it is away has it looked for, unless that goes on already. */
export function nudgeVornideReconnect(): void {
  if (vornideStartRequested && !isVornideReady() && !isConnecting()) scheduleReconnect(0)
}

async function ensureVornideConnected(): Promise<boolean> {
  if (surroundings().platform !== 'win32') return false
  if (vornideConnectPromise) return vornideConnectPromise
  console.log('[Vornide] vornideSend: pipe not ready, attempting lazy reconnect (3 attempts / 1.5s)')
  const connected = await connectVornidePipe(3)
  const how = connected ? 'succeeded' : 'failed'
  console.log(`[Vornide] vornideSend: lazy reconnect ${how} (vornideReady=${isVornideReady()})`)
  return connected
}

export function resetForTests(): void {
  dropVornidePipe()
  clearTimeout(vornideReconnectTimer)
  vornideReconnectTimer = undefined
  vornideFileCount = 0
  vornideConnectPromise = undefined
  vornideRecovering = false
  vornideStartRequested = false
}
