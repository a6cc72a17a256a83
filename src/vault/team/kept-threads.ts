import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { entriesOf } from '../../base/folder-entries.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'
import { type BoardThread, type ThreadEntry, threadOrder } from './board-records.ts'

export const KEPT_ENTRIES = 200
const TARGETS = 'targets.json'

/** The newest entries of a thread, as this computer last heard of them. */
export type KeptThread = { v: 1; fetchedAt: number; thread: BoardThread; entries: ThreadEntry[] }

/** Keeps a thread's newest page under the name of the target that it was read for; `more` says that older ones follow. */
export function keepThread(
  dir: string,
  target: string,
  thread: BoardThread,
  entries: ThreadEntry[],
  more = false,
): void {
  try {
    mkdirSync(dir, { recursive: true })
    const kept = (more && readKept(keptFile(dir, thread.tk))?.entries) || []
    // Only what joins on without a gap.
    const joint = kept.findIndex(({ id }) => id === entries[0]?.id)
    if (!writeKept(dir, thread, [...kept.slice(0, Math.max(0, joint)), ...entries])) return
    if (readTargets(dir)[target] === thread.tk) return
    const file = join(dir, TARGETS)
    withFileLock(file, () => writeJsonAtomic(file, { ...readTargets(dir), [target]: thread.tk }, { flush: false }))
  } catch {}
}

/** What was kept for a target, or null. */
export function keptThread(dir: string, target: string): KeptThread | null {
  const targets = readTargets(dir)
  const tk = Object.hasOwn(targets, target) ? targets[target] : undefined
  return typeof tk === 'string' ? readKept(keptFile(dir, tk)) : null
}

/** Every kept thread, by its key on the board. */
export function keptThreads(dir: string): Map<string, KeptThread> {
  const files = entriesOf(dir).filter(entry => entry.isFile() && /\.json$/.test(entry.name) && entry.name !== TARGETS)
  const kept = files.flatMap(({ name }) => readKept(join(dir, name)) ?? [])
  return new Map(kept.map(one => [one.thread.tk, one]))
}

/** Replaces a thread's kept copy; false when it could not be written. */
export function writeKept(dir: string, thread: BoardThread, entries: ThreadEntry[]): boolean {
  const newest = [...entries].sort(threadOrder).slice(-KEPT_ENTRIES)
  const kept: KeptThread = { v: 1, fetchedAt: Date.now(), thread, entries: newest }
  try {
    writeJsonAtomic(keptFile(dir, thread.tk), kept, { flush: false })
    return true
  } catch {
    return false
  }
}

function readKept(file: string): KeptThread | null {
  const kept = readFields(file)
  const valid = typeof asFields(kept.thread).tk === 'string' && Array.isArray(kept.entries)
  return valid ? (kept as KeptThread) : null
}

function readTargets(dir: string): Record<string, unknown> {
  return readFields(join(dir, TARGETS))
}

function keptFile(dir: string, tk: string): string {
  return join(dir, `${tk.replace(/[^A-Za-z0-9-]/g, '_')}.json`)
}
