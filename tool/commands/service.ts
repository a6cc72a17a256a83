/*
 * Starts, stops and describes the background service, and with `run` is that service itself.
 * `start` and `status` build their lines from the same service status, and `start` adds what is
 * needed for the service to come back after a restart. `run` stays in this process until the
 * service has stopped, and hands it the functions it uses for calls and for the identity.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { userName } from '../../src/base/user-name.ts'
import { installedQuarn } from '../../src/install/installed-quarn.ts'
import { startEnvironment } from '../../src/install/start-environment.ts'
import { kelmBinaryPath, serviceRun, serviceStart, serviceStatus, serviceStop } from '../../src/vault/index.ts'
import { writeServiceLine } from '../../src/vault/service/service-log.ts'
import { hangsWords } from '../../src/vault/service/service-start.ts'
import type { ServiceStatus } from '../../src/vault/service/service-status.ts'
import { answer, count, type Lines, refuse, refuseCall, shown } from '../answer.ts'
import { signInIdentity } from '../logins.ts'
import { comparedEnvironment, runCall } from '../run-in-service.ts'

export function service(command: Command): void {
  command
    .usage('start|stop|status [options]')
    .argument('<action>')
    .addHelpText(
      'after',
      `
The service hears what happens to your projects in the cloud, and sends what waits, while no terminal is open. It
starts with your computer until you stop it.

Example:
  quarn service start`,
    )
    .action((action: string) => {
      // `run` is accepted but left out of the usage and the refusal, as programs call it rather
      // than people.
      const work = { run, start, stop, status }[action]
      return work ? work() : refuseCall(`start, stop or status? Not ${shown(action)}`)
    })
}

async function start(): Promise<void> {
  // The script path of this very process is handed on, so the service is started from the same
  // program.
  answer(await serviceStart(process.argv[1]!), ({ started, status, login }) => [
    started ? 'the service runs now' : 'the service runs already',
    // One that has just started is still on its way to the cloud.
    ...statusLines(status as ServiceStatus, started),
    login.ok ? serverWords() : `it will not start by itself when you sign in: ${login.error}`,
  ])
}

/** Nobody signs in to a server after it was started anew, unless its system keeps their programs running all the time. */
function serverWords(): string | undefined {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  const lingers = existsSync(join('/var/lib/systemd/linger', userName() ?? '.none'))
  // The advice is for Linux without a display, X11 or Wayland, and without lingering; in other
  // cases the line is left out.
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || lingers) return undefined
  // There, hardly any folder is searched for programs.
  const quarn = [installedQuarn() ?? [process.execPath, process.argv[1]!]]
    .flat()
    .map(word => shellWord(word))
    .join(' ')
  // The crontab line names the program in full, either the installed one or this Node with this
  // script, each word quoted for the shell.
  return `a server that was started anew has it only once you sign in. This line in your crontab starts it before:\n  @reboot ${quarn} service start`
}

async function stop(): Promise<void> {
  answer(await serviceStop(), ({ stopped }) => (stopped ? 'the service has stopped' : 'no service was running'))
}

async function status(): Promise<void> {
  const found = await serviceStatus()
  // Three cases: a running service with its lines, one that hangs, and none at all.
  answer(found, ({ running, status, hangs }) => {
    if (running) return ['the service runs', ...statusLines(status as ServiceStatus)]
    return hangs ? hangsWords(hangs) : 'no service runs: quarn service start'
  })
}

function statusLines({ pid, projects, pushing }: ServiceStatus, isNew = false): string[] {
  // Sums the queued tag changes over all projects: queues of 2, 0 and 3 give 5.
  const waiting = projects.reduce((sum, { queued }) => sum + queued, 0)
  const apart = projects.filter(({ open }) => !open).length
  // Zero counts leave their line out. Projects without an open connection are not mentioned for a
  // new service, since it has had no time to connect.
  const lines: Lines = [
    `  process ${pid}, hears ${count(projects.length, 'project')}`,
    apart > 0 && !isNew ? `  ${count(apart, 'project')} out of reach of the cloud` : undefined,
    waiting > 0 ? `  ${count(waiting, 'change')} of tags to be sent` : undefined,
    pushing > 0 ? `  ${count(pushing, 'project')} being pushed` : undefined,
  ]
  return lines.filter(line => line !== undefined)
}

/** What the start command and the entries of the sign-in run: the service itself, in this process. */
async function run(): Promise<void> {
  // Taken once, so the comparison of environments and the identity below rest on the same values.
  const env = startEnvironment()
  try {
    const running = await serviceRun(writeServiceLine, {
      run: runCall,
      engine: kelmBinaryPath,
      startedWith: comparedEnvironment(env),
      // Passed as functions, so the sign-in is looked up at each call and one made later is seen
      // without a restart.
      identity: () => signInIdentity(env).identity,
      identityWords: () => signInIdentity(env).words,
    })
    // The handlers replace Node's default of ending at once, so the service can stop in its own
    // order, and the wait below holds the process until it has.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, running.stop)
    await running.stopped
  } catch (error) {
    // The case is told by the beginning of the message, so rewording it where it is thrown would
    // turn a harmless second start into a failure.
    const { message } = error as Error
    // Linux starts it twice at the sign-in, and restarts what has failed.
    if (message.startsWith('the service is already running')) writeServiceLine(message)
    else refuse(message)
  }
}
