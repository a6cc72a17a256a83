import { isRecent } from '../../../base/times.ts'
import { pathKey } from '../../../install/path-key.ts'
import { dlog } from '../environment-switches.ts'
import { kelmBinaryPath } from '../find-kelm.ts'
import { BROKEN_OFF, type KelmResult, type RingRecord } from '../kelm-result.ts'
import { lockedProjects } from '../locked-links.ts'
import { verbOf } from '../verbs.ts'
import {
  endJob,
  type Once,
  type Resident,
  type ResidentCall,
  type ResidentMode,
  residentFinish,
  residentNext,
  residentText,
  startJob,
  startResident,
  tell,
} from './resident-process.ts'

const RESIDENT_POOL = 3
/** After this many residents lost in a row, none starts until the last loss is this old. */
const FAILURES_MOST = 3
const REST_MS = 60_000
/** So long an engine without work is kept for the next busy moment. */
const RESTED_MS = 20_000

const BESIDE_VERBS = new Set(['status', 'diff'])

export type ResidentOptions = {
  /** Which kind of resident takes the call; "json" when absent. */
  mode?: ResidentMode
  onLine?: ((line: string) => void) | undefined
  /** The caller takes the lines as they come: the answer's `out` holds only what the driver adds. */
  streamed?: boolean
  /** The vault token of an online call. */
  token?: string | undefined
  once?: Once
  ring?: RingRecord | undefined
  stopper?: Stopper | undefined
}

/** Ends a call, whether it runs, waits its turn or is still on its way to a resident. */
type Stopper = { stop(): void; stopped: boolean; onStop: () => void }

export function newStopper(): Stopper {
  const stopper: Stopper = {
    stopped: false,
    onStop: () => {},
    stop() {
      stopper.stopped = true
      stopper.onStop()
    },
  }
  return stopper
}

let residents: Resident[] = []
let residentFailures = 0
let residentDiedAt = 0
let stopped = false
let killedAtExit = false
let besideNext = 1

/** Whether this process has ended its residents for good. */
export function residentsStopped(): boolean {
  return stopped
}

/** How many residents run, and whether any has work. */
export function residentsNow(): { pids: number[]; working: boolean } {
  const pids = residents.flatMap(resident => resident.child.pid ?? [])
  return { pids, working: residents.some(resident => loadOf(resident) > 0) }
}

/** Makes a run on one of this process's residents. No answer: it is to be made another way. */
export async function poolCall(
  folder: string,
  args: readonly string[],
  timeoutMs: number,
  options: ResidentOptions = {},
): Promise<KelmResult | undefined> {
  const { mode = 'json', token, once = false, streamed = false, onLine, ring, stopper } = options
  const call = { folder, timeoutMs, once, streamed, onLine, lines: [], errors: '' }
  // Online runs hear from the vault which links are locked.
  const locked = token ? '' : lockedProjects(folder)
  // Without one this call has its resident at once, so that a read that comes the next moment finds it there.
  const busy = token ? undefined : busyFor(args, folder, locked)
  const beside = busy && (await residentBeside(busy, args, call, stopper))
  if (beside) return beside
  // Behind a long save nothing waits.
  const resident = residentPick(mode, locked, once !== true && mode === 'json')
  if (!resident || (token && !(await isFresh(resident))) || stopper?.stopped) return undefined
  const argv = ['--repository', folder, ...(token ? ['--access-token', token] : []), ...args]
  const request = JSON.stringify({ argv, cwd: folder, ring })
  const answer = await new Promise<KelmResult | undefined>(settle => {
    const given: ResidentCall = { ...call, request, settle }
    if (stopper) stopper.onStop = () => dropCall(resident, given)
    resident.queue.push(given)
    residentNext(resident)
  })
  restSoon(resident)
  return answer
}

/** Ends engines that only a busy moment needed: each takes memory. One stays for the reads that come all the time. */
function restSoon(resident: Resident): void {
  clearTimeout(resident.rest)
  resident.rest = setTimeout(() => {
    const isLast = resident.mode === 'json' && !residents.some(one => one !== resident && one.mode === 'json')
    if (residents.includes(resident) && loadOf(resident) === 0 && !isLast) letGo(resident)
  }, RESTED_MS).unref()
}

function dropCall(resident: Resident, call: ResidentCall): void {
  if (resident.busy === call) residentGone(resident)
  else {
    resident.queue = resident.queue.filter(other => other !== call)
    call.settle(undefined)
  }
}

/** Waits for a new resident to say whether it may make online calls; meanwhile no other such call picks it. */
async function isFresh(resident: Resident): Promise<boolean> {
  resident.awaited++
  // Nothing else may keep this process alive until the call has begun.
  const awake = setInterval(() => {}, REST_MS)
  await resident.ready
  clearInterval(awake)
  resident.awaited--
  // One that was slow to say so may have done it since.
  return resident.fresh && residents.includes(resident)
}

/**
 * Makes a read beside a long call that runs in the same folder, in place of waiting for its end. Its lines are handed
 * over once it is answered: one that is not is made again.
 */
async function residentBeside(
  resident: Resident,
  args: readonly string[],
  call: Omit<ResidentCall, 'request' | 'settle'>,
  stopper: Stopper | undefined,
): Promise<KelmResult | undefined> {
  const start = Date.now()
  const job = besideNext++
  const request = JSON.stringify({ argv: ['--repository', call.folder, ...args], job })
  const held: string[] = []
  if (stopper) stopper.onStop = () => endJob(resident, job)
  const onLine = call.onLine && ((line: string) => void held.push(line))
  const result = await new Promise<KelmResult | undefined>(settle =>
    startJob(resident, job, { ...call, onLine, lines: [], request, settle }),
  )
  if (result) for (const line of held) tell(call, line)
  dlog(`beside ${wordsOf(args).join(' ')}: ${Date.now() - start} ms ${result ? 'answered' : 'not answered'}`)
  return result
}

/** For a read, a resident that runs a call in this folder and can answer it beside that. */
function busyFor(args: readonly string[], folder: string, locked: string): Resident | undefined {
  const isHere = ({ busy }: Resident) => busy !== undefined && pathKey(busy.folder) === pathKey(folder)
  const mayGo = args.includes('--json') && BESIDE_VERBS.has(verbOf(args).verb)
  const resident = mayGo ? residents.find(one => one.takesJobs && one.locked === locked && isHere(one)) : undefined
  if (!resident) dlog(`call ${wordsOf(args).slice(0, 3).join(' ')} (busy: ${callsInWords(folder)})`)
  return resident
}

function wordsOf(args: readonly string[]): string[] {
  return args.filter(arg => !arg.startsWith('-'))
}

/** Has an engine at rest, or one that starts meanwhile, for a call that is about to come. */
export function expectCall(): void {
  residentPick('json', '', false)
}

/** A resident for a call: one at rest, a new one, or, when the call may wait its turn, the one with the least to do. */
function residentPick(mode: ResidentMode, locked: string, mayQueue: boolean): Resident | undefined {
  const ofMode = residents.filter(resident => resident.mode === mode)
  const fitting = ofMode.filter(resident => resident.locked === locked)
  const isResting = (resident: Resident) => loadOf(resident) === 0
  const resting = fitting.find(isResting)
  if (resting) return resting
  const isFull = ofMode.length >= RESIDENT_POOL
  const givingWay = isFull && fitting.length === 0 ? ofMode.find(isResting) : undefined
  if (givingWay) letGo(givingWay)
  const started = !isFull || givingWay ? start(mode, locked) : undefined
  if (started || !mayQueue) return started
  return fitting.reduce<Resident | undefined>(
    (least, resident) => (least && loadOf(least) <= loadOf(resident) ? least : resident),
    undefined,
  )
}

function loadOf(resident: Resident): number {
  return resident.queue.length + resident.awaited + (resident.busy ? 1 : 0)
}

function start(mode: ResidentMode, locked: string): Resident | undefined {
  if (stopped) dlog(`residentStart ${mode} refused after stop: ${new Error().stack?.split('\n').slice(2).join(' ')}`)
  if (stopped || (residentFailures >= FAILURES_MOST && isRecent(residentDiedAt, REST_MS))) return undefined
  const bin = kelmBinaryPath()
  if (!bin) return undefined
  if (!killedAtExit) {
    killedAtExit = true
    process.once('exit', killResidents)
  }
  try {
    const resident = startResident(bin, mode, locked, {
      answered: () => void (residentFailures = 0),
      lost: residentGone,
    })
    residents.push(resident)
    return resident
  } catch {
    return undefined
  }
}

/** The running calls, for the notes of the daemon. */
function callsInWords(folder: string): string {
  const words = residents.flatMap(({ mode, takesJobs, busy }) => {
    if (!busy) return []
    return `${mode}${takesJobs ? '+jobs' : ''} ${pathKey(busy.folder) === pathKey(folder) ? 'here' : 'elsewhere'}`
  })
  return words.join(', ') || 'none'
}

/**
 * Ends a resident that exited, failed or ran a call past its time. Calls that may be made another way are answered
 * with nothing; a call that may not, with its failure.
 */
function residentGone(resident: Resident, outOfTime = false): void {
  if (!residents.includes(resident)) return
  residentFailures++
  residentDiedAt = Date.now()
  const { busy } = resident
  letGo(resident)
  if (busy?.status !== undefined) residentFinish(resident, busy)
  else if (busy && (busy.once === true || (busy.once && busy.told))) {
    const after = outOfTime ? ` (over ${Math.round(busy.timeoutMs / 1000)} s)` : ''
    busy.settle({ ok: false, out: `${residentText(busy)}${BROKEN_OFF}${after}\n` })
  } else busy?.settle(undefined)
  for (const call of resident.queue.splice(0)) call.settle(undefined)
}

/** Ends every resident for good: none starts again in this process. */
export function stopPool(): void {
  stopped = true
  for (const resident of residents) {
    const { busy } = resident
    letGo(resident)
    for (const call of [...(busy ? [busy] : []), ...resident.queue.splice(0)])
      call.settle({ ok: false, out: `${residentText(call)}kelm stopped: the process is ending\n` })
  }
}

function letGo(resident: Resident): void {
  residents = residents.filter(other => other !== resident)
  resident.answerReady(false)
  clearTimeout(resident.busy?.timer)
  resident.child.stdin.end()
  resident.child.kill()
  for (const job of resident.jobs.keys()) endJob(resident, job)
}

export function killResidents(): void {
  for (const { child } of residents) child.kill()
}

export function resetForTests(): void {
  killResidents()
  residents = []
  residentFailures = 0
  residentDiedAt = 0
  stopped = false
}
