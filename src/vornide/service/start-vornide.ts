import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { paced } from '../../base/pace.ts'
import type { Box } from '../../desktop/desktop.ts'
import { ensureMcpLauncher, ensurePosixCli, ensureQuarnCli } from '../../install/commands-on-path.ts'
import { desktopPlatform } from '../../install/desktop-platform.ts'
import { setVornideHooks } from '../find-files.ts'
import { type PhaseSink, setPhaseSink } from './phases.ts'
import {
  connectVornidePipe,
  dropVornidePipe,
  isConnecting,
  isVornideReady,
  vornideSend,
  wantService,
} from './request-pipe.ts'
import {
  getServiceCachePath,
  getVornideExePath,
  getVornideServiceExePath,
  installVornideService,
  isLegacyTaskInstalled,
  isVornideProcessRunning,
  isVornideServiceInstalled,
  startVornideService,
  stopVornideService,
} from './service-control.ts'
import { surroundings } from './surroundings.ts'

const AFTER_UPGRADE_MS = 2000
const TICK_MS = 5000
const SLOW_TICK_MS = 30_000
const QUICK_TICKS = 60
const TICKS_TO_START = 12

export type VornideStart = {
  /** The drive that a service indexes first which has to be installed. */
  drive?: string
  /** Shows a box over the main window and answers the place of the button; absent while there is no window. */
  ask?(box: Box): Promise<number>
  onPhase?: PhaseSink
  /** The script of the command-line tool; null where it is missing. */
  shareCli?: string | null
}

let vornideStartPromise: Promise<boolean> | undefined

/** Comes to a connection with the search service, installing and starting it where needed. One start at a time. */
export function startVornide(given: VornideStart = {}): Promise<boolean> {
  const { drive = 'C', ask, onPhase = () => {} } = given
  console.log(`[Vornide] startVornide called (drive=${drive}, hasWindow=${ask !== undefined})`)
  if (vornideStartPromise) {
    console.log('[Vornide] Already starting (promise exists)')
    return vornideStartPromise
  }
  if (isVornideReady()) {
    console.log('[Vornide] Already ready')
    return Promise.resolve(true)
  }
  const isWindows = surroundings().platform === 'win32'
  const start = (isWindows ? comeToConnection(drive, ask, onPhase) : startWithoutService(given)).finally(() => {
    if (vornideStartPromise === start) vornideStartPromise = undefined
  })
  vornideStartPromise = start
  wireVornideToSharedModule()
  return start
}

/** Lets go of the service, which keeps running. */
export function stopVornide(): void {
  dropVornidePipe()
  vornideStartPromise = undefined
}

/** Elsewhere the platform's own tools find files, and only the command-line tools have to be placed. */
async function startWithoutService({ onPhase, shareCli = null }: VornideStart): Promise<true> {
  console.log(`[Vornide] ${surroundings().platform}: no service or pipe, file search rides the platform index`)
  ensurePosixCli(join(desktopPlatform()?.resourcesPath ?? '', 'velloran'), shareCli)
  onPhase?.('ready')
  return true
}

async function comeToConnection(drive: string, ask: VornideStart['ask'], report: PhaseSink): Promise<boolean> {
  setPhaseSink(report)
  wantService()
  const program = getVornideExePath()
  console.log(`[Vornide] Binary path: ${program ?? 'NOT FOUND'}`)
  if (!program) {
    report('failed')
    return false
  }
  ensureQuarnCli(program)
  ensureMcpLauncher(program)

  console.log('[Vornide] Checking if already running...')
  report('probing')
  if (await connectVornidePipe(5)) {
    if (!(await runsAnother(program, 'OUTDATED'))) {
      console.log('[Vornide] Already running, connected')
      return true
    }
    if (await upgrade(program, report)) return true
  } else if (!(await readyService(program, drive, ask, report))) {
    report('dismissed')
    return false
  }

  console.log('[Vornide] Waiting for pipe connection...')
  report('waiting_for_pipe')
  if (await connectVornidePipe(48)) return true
  console.log('[Vornide] Initial connection timeout, will keep trying in background')
  report('failed')
  void backgroundVornideReconnect(report)
  return false
}

/** A service that answers but is another version's; it is replaced. */
async function upgrade(program: string, report: PhaseSink): Promise<boolean> {
  console.log('[Vornide] Stopping stale service and reinstalling...')
  dropVornidePipe()
  report('installing_service')
  await stopVornideService()
  if (await installVornideService(program, 'C', getServiceCachePath())) {
    console.log('[Vornide] Service reinstalled with updated exe, reconnecting...')
    report('waiting_for_pipe')
    await pause(paced(AFTER_UPGRADE_MS))
    if (await connectVornidePipe(60)) {
      console.log('[Vornide] Reconnected to updated service')
      return true
    }
  }
  console.log('[Vornide] Failed to reconnect after update')
  // The one that was stopped is better than none.
  await startVornideService()
  return false
}

/** Sees to a service that runs our program; false when there is none and the person wants none. */
async function readyService(
  program: string,
  drive: string,
  ask: VornideStart['ask'],
  report: PhaseSink,
): Promise<boolean> {
  const install = () => installVornideService(program, drive, getServiceCachePath())
  let isInstalled = await isVornideServiceInstalled()
  console.log(`[Vornide] Service installed: ${isInstalled}`)
  if (!isInstalled && (await isLegacyTaskInstalled())) {
    console.log('[Vornide] Legacy scheduled task found, migrating to service...')
    report('installing_service')
    isInstalled = await install()
    const how = isInstalled ? 'Migration to service succeeded' : 'Migration failed, will prompt for fresh install'
    console.log(`[Vornide] ${how}`)
  }
  if (!isInstalled) return installAsking(install, ask, report)
  if (await runsAnother(program, 'mismatch')) {
    report('installing_service')
    await stopVornideService()
    const how = (await install()) ? 're-installed with updated exe' : 're-install failed (UAC denied?)'
    console.log(`[Vornide] Service ${how}`)
    return true
  }
  console.log('[Vornide] Service installed with correct config')
  report('starting_service')
  await startVornideService()
  return true
}

async function installAsking(
  install: () => Promise<boolean>,
  ask: VornideStart['ask'],
  report: PhaseSink,
): Promise<boolean> {
  report('installing_service')
  while (!(await install())) {
    console.log('[Vornide] Service install failed (UAC denied?)')
    if (!ask || (await ask(RETRY_BOX)) !== 0) return false
  }
  return true
}

const RETRY_BOX: Box = {
  kind: 'warning',
  title: 'Instant file search',
  text: 'Instant file search needs a one-time admin permission.',
  detail:
    'Everything else in Velloran works without it. Allow it now, or continue and be asked again the next time the app starts.',
  buttons: ['Try again', 'Continue without instant search'],
  standard: 0,
  cancel: 1,
}

async function runsAnother(program: string, word: string): Promise<boolean> {
  const registered = await getVornideServiceExePath()
  if (!registered || isPrintedAs(program, registered)) return false
  console.log(`[Vornide] Service exe ${word}, service: ${registered}, expected: ${program}`)
  return true
}

/** Windows' tools print letters beyond ASCII as the computer's language has it: anything may stand in their place. */
function isPrintedAs(program: string, printed: string): boolean {
  const pieces = program.toLowerCase().split(/[^ -~]+/)
  const text = printed.toLowerCase()
  return pieces.length === 1 ? text === pieces[0] : text.startsWith(pieces[0]!) && text.endsWith(pieces.at(-1)!)
}

/** Tries without end, more slowly after five minutes, and starts the service now and then when it is gone. */
async function backgroundVornideReconnect(report: PhaseSink): Promise<void> {
  console.log('[Vornide] Starting background reconnection loop (5s for first 5 min, then 30s forever)')
  for (let tick = 1; ; tick++) {
    const period = tick <= QUICK_TICKS ? TICK_MS : SLOW_TICK_MS
    if (tick === QUICK_TICKS + 1)
      console.log('[Vornide] Background reconnect: switching to slow mode (30s interval, no max)')
    await pause(paced(period), undefined, { ref: false })
    if (isVornideReady()) return console.log('[Vornide] Background reconnect: already connected, stopping')
    if (isConnecting()) continue
    if (tick % TICKS_TO_START === 0 && !(await isVornideProcessRunning())) {
      console.log('[Vornide] Background reconnect: vornide not running, starting service...')
      await startVornideService()
    }
    if (!(await connectVornidePipe(3))) continue
    const after = (tick * period) / 1000
    console.log(`[Vornide] Background reconnect: CONNECTED after ${after}s (${tick} attempts)`)
    return report('ready')
  }
}

/** Has the search by name ask the service from now on. */
function wireVornideToSharedModule(): void {
  setVornideHooks({ send: vornideSend, isReady: isVornideReady, getStartPromise: () => vornideStartPromise })
}

export function resetForTests(): void {
  vornideStartPromise = undefined
}
