/*
 * Runs commands for other processes inside the service, strictly in turn. A request body is first
 * parsed into a call and compared with the service's own folder, engine, build, identity and
 * settings; a mismatch is answered at once and takes no place in the queue. An accepted call is
 * chained behind the previous one and goes to the host when its turn comes. The counters follow it
 * from waiting to running to made.
 */
import { asFields } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { callEnv, callSettings, settingsDiffer } from './call-environment.ts'
import { otherBuild } from './service-age.ts'
import { fine, type RouteAnswer, refusal } from './service-door.ts'
import type { ServiceCall, ServiceHost } from './service-host.ts'

const CALL_ARGV_MAX = 256
const CALL_WORD_MAX = 65_536
const ERROR_MOST = 400

/** Commands of the command-line tool that other processes have run here, one after another. */
export type CommandCalls = {
  counts(): { running: number; waiting: number; made: number }
  /**
   * `POST /v1/run`. The caller is told by `started` when its turn comes, and has gone away when `gone` aborts; then
   * there is nobody to answer.
   */
  answer(body: unknown, started: () => void, gone: AbortSignal): Promise<RouteAnswer | undefined>
}

export function commandCalls(host: ServiceHost): CommandCalls {
  // The tail of the queue: each accepted call hangs itself behind this promise and then becomes
  // the tail.
  let line: Promise<unknown> = Promise.resolve()
  let running = 0
  let waiting = 0
  let made = 0

  async function run(call: ServiceCall, acceptedAt: number, gone: AbortSignal): Promise<RouteAnswer> {
    running++
    try {
      const { code, stdout, stderr } = await host.run!(call, gone)
      // Counts commands that came back, whatever their exit code: code 3 is still a fine answer.
      // One that throws becomes a 500 and is not counted, and the next in line still gets its
      // turn.
      made++
      return fine({ code, stdout, stderr, ms: Date.now() - acceptedAt })
    } catch (error) {
      return refusal(500, `the command failed in the service: ${(error as Error).message.slice(0, ERROR_MOST)}`)
    } finally {
      running--
    }
  }

  return {
    counts: () => ({ running, waiting, made }),
    answer(body, started, gone) {
      const call = callIn(body)
      const refused = call ? whyNotHere(host, call) : refusal(400, 'a call is {argv, cwd, env, dataDir}')
      if (!call || refused) return Promise.resolve(refused)
      // Taken before the wait, so `ms` in the answer covers the time in the queue too.
      const acceptedAt = Date.now()
      waiting++
      const turn = line.then(() => {
        waiting--
        // A caller who left while waiting is noticed here, when the turn comes; the command is
        // skipped and the turn passes on. Once it runs, the host gets the signal.
        if (gone.aborted) return undefined
        started()
        return run(call, acceptedAt, gone)
      })
      line = turn
      return turn
    },
  }
}

function callIn(body: unknown): ServiceCall | undefined {
  const { argv, cwd, env, dataDir, engine, identity, build, kelm } = asFields(body)
  const isWord = (word: unknown) => typeof word === 'string' && word.length <= CALL_WORD_MAX
  // Both limits are inclusive: 256 words pass, 257 make the whole call malformed.
  if (!Array.isArray(argv) || argv.length > CALL_ARGV_MAX || !argv.every(isWord)) return undefined
  if (typeof cwd !== 'string' || typeof dataDir !== 'string') return undefined
  return {
    argv: argv as string[],
    cwd,
    env: callEnv(asFields(env)),
    dataDir,
    ...(typeof engine === 'string' && { engine }),
    ...(typeof identity === 'string' && { identity }),
    ...(typeof build === 'string' && { build, kelm: typeof kelm === 'string' ? kelm : null }),
  }
}

/** Why the caller has to run its command itself: here it would not run as it does there. */
function whyNotHere(host: ServiceHost, call: ServiceCall): RouteAnswer | undefined {
  if (!host.run) return refusal(501, 'this service runs no commands')
  const dataDir = host.dataDir()
  if (pathKey(call.dataDir) !== pathKey(dataDir)) {
    return refusal(409, 'this service keeps another data folder', { dataDir })
  }
  const engine = host.engine?.()
  // Compared just when both sides name an engine; a call without one passes on to the build check.
  if (call.engine && engine && pathKey(call.engine) !== pathKey(engine)) {
    return refusal(409, 'this service runs another engine build', { engine })
  }
  const refused = otherBuild(host, call)
  if (refused) return refused
  // A call that names nobody is refused as well when the service has an identity.
  if (host.identity && call.identity !== host.identity()) {
    const here = host.identityWords?.()
    return refusal(409, 'this service is signed in as someone else, or to another server', here ? { here } : {})
  }
  // The names that differ go back to the caller: with VELLORAN_CLAIM_RENEW_MS=5 here and nothing
  // there, `keys` holds that name.
  const keys = settingsDiffer(callSettings(host.startedWith ?? process.env), callSettings(call.env))
  return keys.length > 0 ? refusal(409, 'this service runs with other settings', { keys }) : undefined
}
