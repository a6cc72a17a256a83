import { eventList } from '../../base/event-list.ts'
import { pathKey } from '../../install/path-key.ts'
import type { LastPush, PendingVerdict, ProjectRecord, PushVerdict } from './project-record.ts'
import { changeProject, loadProjects, projectOf, projectsNow, saveProjects } from './projects-file.ts'

export type { LastPush, PendingVerdict, PushVerdict } from './project-record.ts'

/** Why a push waits that the background service was asked to make. */
export const ASKED_SIGNIN_ENDED =
  'the sign-in this push was asked with has ended: it waits until that sign-in is back on this machine (or push it as yourself with `quarn push --wait`)'

/** How long an operation waits for a push queued with the background service. */
export const QUEUED_WAIT_MS = 120_000
/** How long it waits for the verdict on a pushed save. */
export const VERDICT_WAIT_MS = 45_000

type IdentityReader = () => string | null

/** Set while this process is the background service. */
let serviceIdentity: IdentityReader | undefined

/** Records how a push ended; null when nothing was to be sent. */
export function markLastPush(path: string, push: LastPush | null): void {
  changeProject(path, record => {
    if (push) record.lastPush = nextLastPush(record.lastPush, push)
    else delete record.lastPush
  })
}

/** The next record of a push: one that failed or waits stays asked for by whoever asked before. */
export function nextLastPush(previous: LastPush | undefined, next: LastPush): LastPush {
  const unsent = next.state === 'failed' || next.state === 'waiting'
  return unsent && !next.askedAs && previous?.askedAs ? { ...next, askedAs: previous.askedAs } : next
}

/** Whether a push waits for the sign-in it was asked with. */
export function heldForAsker(record: Readonly<ProjectRecord>, identity?: IdentityReader): boolean {
  const asker = record.lastPush?.askedAs
  if (!asker || !record.unpushedAt) return false
  try {
    return identity?.() !== asker
  } catch {
    return true
  }
}

/** The same for a project's own record. Outside the background service a push asked for by someone always waits. */
export function askedAsGone(path: string): boolean {
  const record = projectOf(projectsNow(), path)
  return record !== undefined && heldForAsker(record, serviceIdentity)
}

/** The background service gives its reader of the current sign-in identity. */
export function setServiceIdentity(identity: IdentityReader | undefined): void {
  serviceIdentity = identity
}

export function lastPushOf(path: string): { lastPush: LastPush | null; unsentSince: number | null } {
  const record = projectOf(projectsNow(), path)
  return { lastPush: record?.lastPush ?? null, unsentSince: record?.unpushedAt ?? null }
}

/** Notes since when saves wait to be pushed; the first time stands. Null when they were sent. */
export function markUnpushed(path: string, at: number | null): void {
  changeProject(path, record => {
    if (at === null) delete record.unpushedAt
    else record.unpushedAt ??= at
  })
}

/** Notes the accepted save whose verdict is awaited; null when it came or is awaited no longer. */
export function markPendingVerdict(path: string, pending: PendingVerdict | null): void {
  changeProject(path, record => {
    if (pending) record.pendingVerdict = pending
    else delete record.pendingVerdict
  })
}

const verdictWatchers = eventList<[path: string, verdict: PushVerdict]>()
const verdictsTold = new Set<string>()

/** Hears the vault's verdicts on accepted pushes, each once. */
export function onPushVerdict(listener: (path: string, verdict: PushVerdict) => void): () => void {
  return verdictWatchers.on(listener)
}

/** Tells a verdict to the listeners, unless they have heard it. One whose clashes grew is told again. */
export function tellPushVerdict(path: string, verdict: PushVerdict): void {
  const key = [pathKey(path), verdict.save, verdict.verdict, verdict.paths?.length ?? 0].join('|')
  if (verdictsTold.has(key)) return
  verdictsTold.add(key)
  verdictWatchers.tell(path, verdict)
}

export type UntoldVerdict = { project: string; path: string; verdict: PushVerdict }

/** The verdicts that the command-line tool has not shown yet; they count as shown afterwards. */
export function takeVerdicts(): UntoldVerdict[] {
  const file = loadProjects()
  const untold: UntoldVerdict[] = []
  for (const { name, path, lastVerdict } of file.projects) {
    if (!lastVerdict || lastVerdict.cliTold) continue
    untold.push({ project: name, path, verdict: { ...lastVerdict } })
    lastVerdict.cliTold = true
  }
  if (untold.length > 0) saveProjects(file)
  return untold
}
