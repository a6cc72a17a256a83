import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { pushNow } from '../copy/transfer/push-now.ts'
import type { PushOutcome } from '../copy/transfer/push-outcome.ts'
import { readSaves } from '../history/read-saves.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { isPublished, loadProjects, recordAt } from '../projects/projects-file.ts'
import { ASKED_SIGNIN_ENDED, askedAsGone, type LastPush, markLastPush } from '../projects/push-records.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { armFollow } from '../watching/retry-pushes.ts'
import type { ServicePushed } from './service-host.ts'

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
