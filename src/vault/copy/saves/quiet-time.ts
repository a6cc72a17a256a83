import { isRecent } from '../../../base/times.ts'
import { projectsNow } from '../../projects/projects-file.ts'

/** The bounds of a project's own quiet time. */
export const IDLE_FLOOR_MS = 15_000
export const IDLE_CEIL_MS = 1_800_000
/** How long a folder must be quiet before its changes are saved. */
export const IDLE_DEFAULT_MS = 180_000

/** No change waits longer than this for its save. */
const FORCED_CHECKPOINT_MS = 1_800_000
/** More changed names than this are dropped, and the whole folder is read instead. */
export const JOURNAL_MOST = 100_000

/** Why the changed names are not known: the watch lost them, or there were too many. */
type Overflow = 'watch' | 'most'

/** Changes that wait for the next save. */
export type PendingChanges = {
  names: string[]
  overflow?: Overflow | undefined
  /** When the oldest of them came in. */
  firstAt?: number | undefined
}

type QuietTime = {
  idleMs: number
  names: Set<string>
  overflow?: Overflow | undefined
  firstAt?: number | undefined
  timer?: NodeJS.Timeout | undefined
  /** A save has read the whole folder since its changes are heard, so the names are all there is to save. */
  wasReadWhole?: boolean
}

const projects = new Map<string, QuietTime>()

function quietTimeOf(root: string): QuietTime {
  const known = projects.get(root) ?? { idleMs: IDLE_DEFAULT_MS, names: new Set() }
  projects.set(root, known)
  return known
}

/** The quiet time that a project may have, nearest to the one it is given. */
export function boundedQuietTime(ms: number = IDLE_DEFAULT_MS): number {
  return Math.min(IDLE_CEIL_MS, Math.max(IDLE_FLOOR_MS, Math.round(ms)))
}

export function setQuietTime(root: string, idleMs: number): void {
  quietTimeOf(root).idleMs = idleMs
}

/** The quiet time kept in the project's record. */
export function persistedIdleFor(root: string): number | undefined {
  try {
    return projectsNow().projects.find(record => record.path === root)?.idleMs
  } catch {
    return undefined
  }
}

/** From now on each change is heard. What changed before is not known: the next checkpoint reads the whole folder. */
export function changesAreHeard(root: string): void {
  quietTimeOf(root).wasReadWhole = false
}

/** Names can't tell what changed any more: the next checkpoint reads the whole folder. */
export function markOverflow(root: string, why: Overflow): void {
  const quiet = quietTimeOf(root)
  quiet.names.clear()
  quiet.overflow ??= why
}

export function addChanges(root: string, { names, overflow, firstAt = Date.now() }: PendingChanges): void {
  const quiet = quietTimeOf(root)
  quiet.firstAt = Math.min(quiet.firstAt ?? firstAt, firstAt)
  if (overflow) markOverflow(root, overflow)
  if (quiet.overflow) return
  for (const name of names) quiet.names.add(name)
  if (quiet.names.size > JOURNAL_MOST) markOverflow(root, 'most')
}

export function changesWait(root: string): boolean {
  const quiet = projects.get(root)
  return quiet !== undefined && (quiet.names.size > 0 || quiet.overflow !== undefined)
}

export function takeChanges(root: string): PendingChanges {
  const quiet = quietTimeOf(root)
  const { overflow, firstAt } = quiet
  const names = [...quiet.names]
  quiet.names.clear()
  quiet.overflow = undefined
  quiet.firstAt = undefined
  return { names, overflow, firstAt }
}

/** Whether the changes that wait are all there is to save. */
export function namesTellAll(root: string): boolean {
  const quiet = quietTimeOf(root)
  return quiet.overflow === undefined && quiet.wasReadWhole === true
}

/** A save that read the whole folder has everything in it. */
export function noteReadWhole(root: string): void {
  quietTimeOf(root).wasReadWhole = true
}

/** Whether changes have waited for too long to wait for a quiet time as well. */
export function isOverdue(root: string): boolean {
  return !isRecent(quietTimeOf(root).firstAt ?? Date.now(), FORCED_CHECKPOINT_MS)
}

/** Runs the step after one more quiet time, however long the changes have waited. */
export function armTimer(root: string, step: () => void): void {
  dropTimer(root)
  const quiet = quietTimeOf(root)
  quiet.timer = setTimeout(() => {
    quiet.timer = undefined
    step()
  }, quiet.idleMs)
}

export function dropTimer(root: string): void {
  const quiet = projects.get(root)
  clearTimeout(quiet?.timer)
  if (quiet) quiet.timer = undefined
}

/** Everything that changed is saved. */
export function nothingWaits(root: string): void {
  quietTimeOf(root).firstAt = undefined
}

/** Nobody hears the project's changes any more, so what is known of them ends; the quiet time itself stays. */
export function stopQuietTimer(root: string): void {
  dropTimer(root)
  const quiet = projects.get(root)
  if (quiet) projects.set(root, { idleMs: quiet.idleMs, names: new Set() })
}

/** Stops every quiet time, when the vault ends. */
export function stopQuietTimes(): void {
  for (const root of projects.keys()) dropTimer(root)
}

/** Drops everything remembered of a project that is removed. */
export function forgetQuietTime(root: string): void {
  dropTimer(root)
  projects.delete(root)
}

/** What is known of a project's quiet time, for a diagnosis. */
export function quietTimeNow(root: string): { waiting: number; timer: boolean; idleMs?: number } {
  const quiet = projects.get(root)
  return { waiting: quiet?.names.size ?? 0, timer: quiet?.timer !== undefined, ...(quiet && { idleMs: quiet.idleMs }) }
}

export function resetForTests(): void {
  stopQuietTimes()
  projects.clear()
}
