/*
 * Runs the pushes that callers ask for over the route, one at a time for a project, and folds what
 * is asked meanwhile into a single repeat. `answer` checks the caller first, then starts the loop
 * in `push` or marks the running one, and returns without waiting; how a push went is told in the
 * log. Both share the `Work` entry in `pushes`, which is there as long as the loop runs.
 */
import { pathKey } from '../../install/path-key.ts'
import { fine, otherBuild, type RouteAnswer, refusal } from './route-answer.ts'
import type { ServicePushed } from './service-host.ts'
import type { HeldProject, RunningService } from './service-types.ts'

/** The pushes that other processes handed over: at most one a project, and at most one more behind it. */
export type PushLine = {
  readonly running: number
  /** How many have returned. */
  readonly made: number
  /** `POST /v1/push` */
  answer(body: Record<string, unknown>): RouteAnswer
}

/** `askedAs` is the sign-in of whoever asked last. */
type Work = { again: boolean; askedAs?: string }

export function pushLine({ host, heardAt }: RunningService): PushLine {
  const pushes = new Map<string, Work>()
  let made = 0

  async function push({ p }: HeldProject, work: Work): Promise<void> {
    try {
      do {
        // Cleared before the wait, so that a request arriving during the push sets it again and
        // gets another round.
        work.again = false
        const pushed = await host.push!(p.path, work.askedAs)
        made++
        host.say(`pushed ${p.name}: ${resultOf(pushed)}`)
      } while (work.again)
    } catch (error) {
      host.say(`a push of ${p.name} failed: ${(error as Error).message}`)
    } finally {
      pushes.delete(pathKey(p.path))
    }
  }

  return {
    get running() {
      return pushes.size
    },
    get made() {
      return made
    },
    answer({ path, identity, source, ...caller }) {
      const same = host.identity ? identity === host.identity() : source === 'stored'
      if (!same) {
        const error = 'this service is signed in as someone else, or to another server: push it yourself'
        return refusal(409, error, { code: 'identity' })
      }
      const refused = otherBuild(host, caller)
      if (refused) return refused
      const held = heardAt(path)
      if (!held) return refusal(404, 'this project is not one the service hears')
      if (!host.push) return refusal(501, 'this service cannot push')
      const key = pathKey(held.p.path)
      const running = pushes.get(key)
      const askedAs = typeof identity === 'string' ? identity : undefined
      if (running) {
        Object.assign(running, { again: true, askedAs })
        return fine({ queued: true, behind: true })
      }
      const work = { again: false, askedAs }
      // Entered before the call, as `push` runs at once up to its first wait: if the host threw
      // there, the entry would otherwise be removed before it was made, and the project would
      // count as running for good.
      pushes.set(key, work)
      void push(held, work)
      return fine({ queued: true })
    },
  }
}

function resultOf({ ok, outcome, error }: ServicePushed): string {
  if (ok) return outcome ?? 'ok'
  return `${outcome ?? 'failed'}${error ? ` (${error.slice(0, 160)})` : ''}`
}
