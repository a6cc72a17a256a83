import { spawn } from 'node:child_process'
import { closeSync, fstatSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { paced } from '../../base/pace.ts'
import { plainText } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { stableRun } from '../../install/appimage-shims.ts'
import { installedQuarn } from '../../install/installed-quarn.ts'
import { needsRunAsScript, scriptEnvironment } from '../../install/run-as-script.ts'
import { startEnvironment } from '../../install/start-environment.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { insideDesktop } from '../engine/environment-switches.ts'
import {
  askService,
  type FoundService,
  findService,
  readServiceFile,
  runsService,
  type ServiceFile,
  serviceAlive,
} from '../service-calls/ask-service.ts'
import { withoutCaller } from './call-environment.ts'
import { engineStamp, serviceAge } from './service-age.ts'
import { type LoginEntrySet, loginEntryFor, setLoginEntry } from './service-at-login.ts'
import { openServiceLog } from './service-log.ts'

const LOOK_MS = 250
const START_MS = 15_000
const STOP_LOOKS = 40
const KILL_LOOKS = 20

type ServiceStarted = { ok: true; running: true; status: unknown; started: boolean; login: LoginEntrySet } | Refused
type ServiceStopped = { ok: true; running: false; stopped: boolean; login: LoginEntrySet } | Refused

/** Starts the background service, unless one runs, and has it start at every sign-in. An older one is replaced. */
export async function serviceStart(cliScript: string): Promise<ServiceStarted> {
  const folder = vaultHost().userDataDir()
  const { execPath, script } = stableRun(cliScript) ?? { execPath: process.execPath, script: cliScript }
  const enterLogin = () => setLoginEntry(loginEntryFor(execPath, script, needsRunAsScript(), installedQuarn()))
  const found = await findService(folder)
  if (found && serviceAge(found.file, engineStamp()) !== 'older') {
    return { ok: true, running: true, status: found.status, started: false, login: await enterLogin() }
  }
  if (found) {
    const why = await stopProcess(found.file)
    if (why) return refused(`the service runs an older build and could not be stopped: ${why}`)
  }
  const started = (status: unknown, login: LoginEntrySet): ServiceStarted => {
    return { ok: true, running: true, status, started: true, login }
  }
  if (process.platform === 'darwin' && process.env.VELLORAN_SERVICE_NO_LOGIN !== '1') {
    const login = await enterLogin()
    const service = login.ok && login.loaded ? await appears(folder) : null
    if (service) return started(service.status, login)
  }
  const begun = startDetached(folder, execPath, script)
  const service = await appears(folder, begun.failure)
  if (service) return started(service.status, await enterLogin())
  const failure = begun.failure()
  if (failure !== undefined) return refused(`the service did not start: ${failure || `its log is ${begun.log}`}`)
  const hangs = hangingIn(folder)
  if (hangs) return refused(`${hangsWords(hangs)}, then start it again`)
  return refused(`the service did not answer within 15 seconds; its log is ${begun.log}`)
}

/** Stops the background service, which then stays stopped until something starts it again. */
export async function serviceStop(): Promise<ServiceStopped> {
  const login = await setLoginEntry(null)
  const service = readServiceFile(vaultHost().userDataDir())
  if (!service || !serviceAlive(service)) return { ok: true, running: false, stopped: false, login }
  const why = await stopProcess(service)
  return why ? refused(why) : { ok: true, running: false, stopped: true, login }
}

/** `hangs` is the process of a service that runs and does not answer. */
type ServiceFound = { ok: true; running: boolean; status?: unknown; hangs?: number }

export async function serviceStatus(): Promise<ServiceFound> {
  const folder = vaultHost().userDataDir()
  const service = await findService(folder)
  if (service) return { ok: true, running: true, status: service.status }
  const hangs = hangingIn(folder)
  return { ok: true, running: false, ...(hangs && { hangs }) }
}

function hangingIn(folder: string): number | undefined {
  const service = readServiceFile(folder)
  return service && serviceAlive(service) && runsService(service.pid, true) ? service.pid : undefined
}

export function hangsWords(pid: number): string {
  return `the service (process ${pid}) runs but does not answer: end it with \`quarn service stop\``
}

/** The service once it answers, unless its start has failed. */
async function appears(folder: string, failure = (): string | undefined => undefined): Promise<FoundService | null> {
  // A service that hangs takes its time at each look.
  for (const end = performance.now() + START_MS; performance.now() < end; ) {
    await wait(LOOK_MS)
    const service = await findService(folder)
    if (service || failure() !== undefined) return service
  }
  return null
}

type Begun = {
  log: string
  /** What the process said last when it ended with an error. */
  failure(): string | undefined
}

/** Starts the service as a process of its own. */
function startDetached(folder: string, program: string, script: string): Begun {
  const { path, file: log } = openServiceLog(folder)
  const logged = fstatSync(log).size
  let failure: string | undefined
  const env = scriptEnvironment(withoutCaller(startEnvironment()))
  const service = spawn(program, [script, 'service', 'run'], {
    cwd: folder,
    env,
    detached: true,
    stdio: ['ignore', log, log],
    windowsHide: true,
  })
  service.on('error', ({ message }) => (failure = message))
  service.on('exit', code => {
    if (code !== 0) failure = plainText(readFileSync(path).subarray(logged).toString()).trim().split('\n').at(-1)
  })
  service.unref()
  closeSync(log)
  return { log: path, failure: () => failure }
}

/** Ends one service; answers why it could not. */
async function stopProcess(service: ServiceFile): Promise<string | undefined> {
  const isOurs = (await askService(service, 'POST', '/v1/stop'))?.status === 200
  if (await ends(service, STOP_LOOKS)) return undefined
  // The id may be another program's by now, which nobody may end.
  if (isOurs || runsService(service.pid, true)) {
    try {
      // It was asked before, and one that hangs takes no gentler signal.
      process.kill(service.pid, 'SIGKILL')
    } catch {}
  }
  if (await ends(service, KILL_LOOKS)) return undefined
  return `the service (process ${service.pid}) did not stop within 15 seconds`
}

async function ends(service: ServiceFile, looks: number): Promise<boolean> {
  for (let look = 0; look < looks; look++) {
    await wait(paced(LOOK_MS))
    if (!serviceAlive(service)) return true
  }
  return false
}

/** The script from which this process may start a service without being asked to, or null. */
export function autostartScript(): string | null {
  const allowed = process.env.VELLORAN_SERVICE_AUTOSTART
  if (allowed === '0' || (allowed !== '1' && !insideDesktop())) return null
  const script = process.argv[1] ?? ''
  return /^share-cli\.[cm]?js$/i.test(basename(script)) ? script : null
}

/** The service, started where this process may do so. */
export async function startWhereAllowed(): Promise<FoundService | null> {
  const script = autostartScript()
  if (script === null || !(await serviceStart(script)).ok) return null
  return findService(vaultHost().userDataDir())
}
