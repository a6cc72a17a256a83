import type { LastPush, PendingVerdict, ProjectRecord, PushVerdict } from './project-record.ts'

export type { LastPush, PendingVerdict, PushVerdict } from './project-record.ts'

/** Why a push waits that the background service was asked to make. */
export const ASKED_SIGNIN_ENDED =
  'the sign-in this push was asked with has ended: it waits until that sign-in is back on this machine (or push it as yourself with `quarn push --wait`)'

/** How long an operation waits for a push queued with the background service. */
export const QUEUED_WAIT_MS = 120_000
/** How long it waits for the verdict on a pushed save. */
export const VERDICT_WAIT_MS = 45_000

/** Records how a push ended; null when nothing was to be sent. */
export function markLastPush(_path: string, _push: LastPush | null): void {
  throw new Error('not built')
}

/** The next record of a push: one that failed or waits stays asked for by whoever asked before. */
export function nextLastPush(_previous: LastPush | undefined, _next: LastPush): LastPush {
  throw new Error('not built')
}

/** Whether a push waits for the sign-in it was asked with. */
export function heldForAsker(_record: ProjectRecord, _identity?: () => string | null): boolean {
  throw new Error('not built')
}

export function askedAsGone(_path: string): boolean {
  throw new Error('not built')
}

/** The background service gives its reader of the current sign-in identity. */
export function setServiceIdentity(_identity: (() => string | null) | undefined): void {
  throw new Error('not built')
}

export function lastPushOf(_path: string): { lastPush: LastPush | null; unsentSince: number | null } {
  throw new Error('not built')
}

/** Notes since when saves wait to be pushed; the first time stands. Null when they were sent. */
export function markUnpushed(_path: string, _at: number | null): void {
  throw new Error('not built')
}

export function markPendingVerdict(_path: string, _pending: PendingVerdict | null): void {
  throw new Error('not built')
}

/** Hears the vault's verdicts on accepted pushes, each once. */
export function onPushVerdict(_listener: (path: string, verdict: PushVerdict) => void): () => void {
  throw new Error('not built')
}

/** Tells a verdict to the listeners, unless they have heard it. */
export function tellPushVerdict(_path: string, _verdict: PushVerdict): void {
  throw new Error('not built')
}

/** The verdicts that the command-line tool has not shown yet; they count as shown afterwards. */
export function takeVerdicts(): { project: string; path: string; verdict: PushVerdict }[] {
  throw new Error('not built')
}
