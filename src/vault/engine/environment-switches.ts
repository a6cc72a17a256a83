import { desktopPlatform } from '../../install/desktop-platform.ts'

type Switches = {
  /** This process keeps resident engines. */
  residents: boolean
  /** This process sends its engine runs over the pipe. */
  pipeClient: boolean
  /** A process that keeps residents also serves the pipe. */
  servesPipe: boolean
  /** A pipe client may start the engine daemon. */
  mayStartDaemon: boolean
  /** This process is the engine daemon. */
  isDaemon: boolean
  daemonDebug: boolean
  /** Online runs may go to residents or the pipe. */
  residentOnline: boolean
  kelmTrace: boolean
}

let read: Switches | undefined

/** What the environment set for this process, read once. */
export function switches(): Switches {
  read ??= switchesFrom(process.env, insideDesktop())
  return read
}

export function switchesFrom(env: NodeJS.ProcessEnv, desktop: boolean): Switches {
  const residents = env.VELLORAN_KELM_RESIDENT === '1' || (desktop && env.VELLORAN_KELM_RESIDENT !== '0')
  return {
    residents,
    pipeClient: !residents && env.VELLORAN_KELM_PIPE !== '0',
    servesPipe: residents && env.VELLORAN_KELM_PIPE !== '0',
    mayStartDaemon: env.VELLORAN_KELM_DAEMON !== '0',
    isDaemon: env.VELLORAN_KELM_DAEMON_MAIN === '1',
    daemonDebug: env.VELLORAN_KELM_DAEMON_DEBUG === '1',
    residentOnline: env.VELLORAN_KELM_RESIDENT_ONLINE !== '0',
    kelmTrace: env.VELLORAN_KELM_TRACE === '1',
  }
}

/** Whether this process runs inside the desktop runtime; a service started from its executable does, too. */
export function insideDesktop(): boolean {
  return desktopPlatform() !== undefined || process.versions.electron !== undefined
}

/** Notes of the daemon and the residents, for whoever asked for them. */
export function dlog(text: string): void {
  if (switches().daemonDebug) process.stderr.write(`[kelm-daemon] ${text}\n`)
}

export function resetForTests(): void {
  read = undefined
}
