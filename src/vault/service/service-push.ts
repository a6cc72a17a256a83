import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { asFields } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { askAnew } from '../actions/ask-before-push.ts'
import type { PushOutcome } from '../copy/transfer/push-failure.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { readSaves } from '../history/read-saves.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { isPublished, loadProjects, projectOf, projectsNow, recordAt } from '../projects/projects-file.ts'
import { ASKED_SIGNIN_ENDED, askedAsGone, type LastPush, markLastPush } from '../projects/push-records.ts'
import { askService, type FoundService, findService } from '../service-calls/ask-service.ts'
import { isServiceProcess } from '../service-calls/service-process.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { armFollow } from '../watching/retry-pushes.ts'
import { engineStamp, otherBuild, serviceAge } from './service-age.ts'
import { fine, type RouteAnswer, refusal } from './service-door.ts'
import type { HeldProject, RunningService, ServicePushed } from './service-host.ts'
import { autostartScript, serviceStart } from './service-start.ts'

type QueuedPush = { queued: true } | { queued: false; why: string }

/** Hands a project's push to the background service, which goes on trying when this process has long ended. */
export async function pushQueued(
  folder: string,
  { identity, source }: { identity?: string; source?: string } = {},
): Promise<QueuedPush> {
  const root = resolve(folder)
  const why = (why: string): QueuedPush => ({ queued: false, why })
  if (isServiceProcess()) return why('this is the service')
  if (!isPublished(root)) return why('not published')
  if (projectOf(projectsNow(), root)?.unpushedAt === undefined) return why('nothing unsent')
  const service = await serviceForPush()
  if (typeof service === 'string') return why(service)
  const body = { path: root, ...engineStamp(), ...(identity && { identity }), ...(source && { source }) }
  const answer = await askService(service.file, 'POST', '/v1/push', body)
  if (answer?.status === 409 && asFields(answer.json).code === 'identity') {
    return why('the service is signed in as someone else')
  }
  return answer?.status === 200 ? { queued: true } : why(`the service answered ${answer?.status ?? 'nothing'}`)
}

/** The service that takes this process's pushes, or why there is none. */
async function serviceForPush(): Promise<FoundService | string> {
  const folder = vaultHost().userDataDir()
  const found = await findService(folder)
  const age = found && serviceAge(found.file, engineStamp())
  if (age === 'other') return 'the service runs another build'
  if (found && age === null) return found
  const script = autostartScript()
  if (script === null) return 'no service'
  if (!(await serviceStart(script)).ok) return 'the service did not start'
  return (await findService(folder)) ?? 'the service did not answer'
}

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

const TRIED_AGAIN: ReadonlySet<string> = new Set(['failed', 'unreachable', 'busy'])
const UNDONE: ReadonlySet<string> = new Set(['queued', 'failed', 'waiting'])

/** Since when each project is being pushed. */
const pushing = new Map<string, number>()

/** Whether the service is pushing a project at this moment. */
export function servicePushing(root: string): boolean {
  return pushing.has(resolve(root))
}

/** Pushes a project for whoever asked the service to, and goes on trying when the vault was not there for it. */
export async function servicePush(root: string, askedAs?: string): Promise<ServicePushed> {
  const record = (push: Omit<LastPush, 'at'>) => markLastPush(root, { at: Date.now(), ...push })
  // It no longer waits for whoever asked before.
  if (askedAs) record({ state: 'queued', askedAs })
  if (askedAsGone(root)) {
    record({ state: 'waiting', outcome: 'waiting', error: ASKED_SIGNIN_ENDED })
    owePush(root)
    return { ok: false, outcome: 'waiting', error: ASKED_SIGNIN_ENDED }
  }
  askAnew(root)
  const push = await pushHere(root)
  const { outcome, pushed, error } = push
  if (push.ok) {
    if (outcome === 'nothing') markLastPush(root, null)
    else record({ state: 'sent', outcome, ...(pushed !== undefined && { pushed }) })
    return { ok: true, outcome }
  }
  const again = TRIED_AGAIN.has(outcome)
  record({ state: again ? 'failed' : 'refused', outcome, ...(error !== undefined && { error }) })
  if (again) owePush(root)
  return { ok: false, outcome, ...(error !== undefined && { error }) }
}

async function pushHere(root: string): Promise<Pick<PushOutcome, 'ok' | 'outcome' | 'pushed' | 'error'>> {
  pushing.set(resolve(root), Date.now())
  try {
    return await pushNow(root)
  } catch (error) {
    return { ok: false, outcome: 'failed', error: (error as Error).message }
  } finally {
    pushing.delete(resolve(root))
  }
}

/**
 * Whether somebody asked the service for the push that it makes now, or still owes, of all that a project has saved. What was
 * saved since may be a script's doing.
 */
export async function wasAskedToPush(root: string): Promise<boolean> {
  const record = recordAt(root)
  const owedSince = record && rearmAtStart(record) ? record.lastPush?.at : undefined
  const { rows } = await readSaves(root, { count: 1 }, { offline: true })
  return Date.parse(rows[0]?.date ?? '') <= (pushing.get(resolve(root)) ?? owedSince ?? 0)
}

/** Takes up the pushes that the last service left undone. */
export function resumePushes(): void {
  for (const record of loadProjects().projects) {
    if (rearmAtStart(record) && existsSync(record.path) && isPublished(record.path)) owePush(record.path)
  }
}

/** Whether a push of this project was asked for and is still owed. */
export function rearmAtStart({ lastPush, unpushedAt }: Readonly<ProjectRecord>): boolean {
  return lastPush !== undefined && UNDONE.has(lastPush.state) && unpushedAt !== undefined
}

function owePush(root: string): void {
  runtimeOf(root).pushPending = true
  armFollow(root)
}
