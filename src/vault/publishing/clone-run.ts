import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { dirBytes } from '../../base/files-and-folders.ts'
import { moveFolder } from '../../base/replace-file.ts'
import { shellQuoted } from '../../base/shell-word.ts'
import { fmtSize } from '../../base/sizes.ts'
import type { WeighedSubproject } from '../downloads/download-weight.ts'
import {
  forgetPartial,
  hideFolder,
  partialBytes,
  partialClone,
  setCloneAside,
  viewKeyOf,
} from '../downloads/partial-downloads.ts'
import { kelmTransfer } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { cutKelm } from '../engine/output/error-words.ts'
import { whyStopped } from '../engine/output/why-stopped.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { noteClone } from '../folders/folder-for-copy.ts'
import { deleteFolder } from '../folders/whole-folders.ts'
import { viewRulesFor } from '../rules/view-lines.ts'

/** What a clone brings, and where to. */
export type CloneJob = {
  /** The repository as the engine is to find it. */
  address: string
  parent: string
  destination: string
  repository: string | undefined
  byLink?: boolean
}

/** What a clone cut short has fetched, and where it waits for the next try. */
type ClonePart = { path: string; bytes: number }

export type CloneFailed = {
  ok: false
  error: string
  code?: string
  bytes?: number
  free?: number | null
  subprojects?: WeighedSubproject[]
  aside?: ClonePart
}

/** Clones in one engine run, or carries on from a part set aside; answers why the copy did not come. */
export async function cloneInOneRun(job: CloneJob, args: string[]): Promise<CloneFailed | null> {
  const { repository, parent, destination, address } = job
  const part = partSetAside(job, args)
  const run = await keptWhenStopped(job, args, undefined, signal =>
    part
      ? carryOn(job, part, signal)
      : kelmTransfer(parent, ['clone', address, destination, ...args], { scopeTo: repository, signal }),
  )
  return run.ok && hasDot(destination) ? null : cutShort(job, args, run)
}

/** Clones the history first, and then the files; a part set aside only lacks files. */
export function cloneHistoryFirst(
  job: CloneJob,
  args: string[],
  part: ClonePart | undefined,
  stop?: AbortSignal,
): Promise<KelmResult> {
  const { repository, parent, destination, address } = job
  return keptWhenStopped(job, args, stop, async signal => {
    const options = { scopeTo: repository, signal }
    if (part) return carryOn(job, part, signal)
    if (!repository) return kelmTransfer(parent, ['clone', address, destination, ...args], options)
    const history = await kelmTransfer(parent, ['clone', '--bare', address, destination, ...args], options)
    if (!history.ok) return history
    const files = await kelmTransfer(destination, ['sync', '@LATEST', '--reset'], options)
    return files.ok ? files : { ok: false, out: `${history.out}\n${files.out}` }
  })
}

/** What an earlier clone of the same files into this place has left to carry on from. */
export function partSetAside({ parent, repository }: CloneJob, args: string[]): ClonePart | undefined {
  if (!repository) return undefined
  const path = partialClone(parent, repository, viewKeyOf(args))
  return hasDot(path) ? { path, bytes: partialBytes(path) } : undefined
}

async function carryOn(
  { repository, destination }: CloneJob,
  part: ClonePart,
  signal: AbortSignal,
): Promise<KelmResult> {
  try {
    moveFolder(part.path, destination)
    hideFolder(destination, false)
  } catch (error) {
    return { ok: false, out: `the clone set aside could not be resumed: ${(error as Error).message}` }
  }
  forgetPartial(part.path)
  return kelmTransfer(destination, ['sync', '@LATEST', '--reset'], { scopeTo: repository, signal })
}

/** Should this process be stopped or killed while the engine runs, what came by then waits for the next try. */
async function keptWhenStopped(
  job: CloneJob,
  args: string[],
  stop: AbortSignal | undefined,
  run: (signal: AbortSignal) => Promise<KelmResult>,
): Promise<KelmResult> {
  const { parent, destination, repository } = job
  const endNote = repository && noteClone(destination, partialClone(parent, repository, viewKeyOf(args)), repository)
  const stopping = new AbortController()
  const keep = () => {
    stopping.abort()
    // What the engine still holds open stays where it is, and the note tells the next clone of it.
    if (endNote && (keepPart(job, args) || !hasDot(destination))) endNote()
  }
  // Before the one that clears the new folder.
  process.prependOnceListener('exit', keep)
  try {
    return await run(AbortSignal.any(stop ? [stopping.signal, stop] : [stopping.signal]))
  } finally {
    process.off('exit', keep)
    if (endNote) endNote()
  }
}

/** What a failed clone has fetched waits for the next try, when it is known whose it is. */
export async function cutShort(job: CloneJob, args: string[], run: KelmResult): Promise<CloneFailed> {
  const { destination, parent, repository } = job
  const { silent, again, shown } = job.byLink
    ? { silent: 'could not reach the sender', again: 'the same link added', shown: 200 }
    : { silent: 'could not reach the vault', again: 'the same project cloned', shown: 240 }
  if (!repository || run.ok || !hasDot(destination)) {
    await clearClone(destination)
    return { ok: false, error: cutKelm(run.out, 0, shown) || silent }
  }
  const reason = whyStopped(run.out).diskFull
    ? 'the disk filled before the clone finished'
    : cutKelm(run.out, 0, 160) || silent
  const aside = keepPart(job, args)
  if (!aside) {
    await clearClone(destination)
    return { ok: false, code: 'stopped', error: reason }
  }
  const { path, bytes } = aside
  const error = `${reason}. What it fetched, ${fmtSize(bytes)}, is set aside at ${path}: ${again} into ${parent} again carries on from it, and \`quarn cache --drop ${shellQuoted(path)}\` frees the space`
  return { ok: false, code: 'stopped', error, aside }
}

/** Sets aside what a clone has fetched so far; nothing when there is none, or when it cannot be moved. */
function keepPart({ destination, parent, repository }: CloneJob, args: string[]): ClonePart | undefined {
  if (!repository || !hasDot(destination)) return undefined
  const path = partialClone(parent, repository, viewKeyOf(args))
  const bytes = dirBytes(destination)
  try {
    setCloneAside(destination, path, repository, bytes)
    return { path, bytes }
  } catch {
    return undefined
  }
}

/** A clone that was carried on goes back to where it waited; a fresh one is deleted. Answers whether a part is kept. */
export async function clearOrPutBack({ destination, repository }: CloneJob, part?: ClonePart): Promise<boolean> {
  if (part && repository && hasDot(destination)) {
    try {
      setCloneAside(destination, part.path, repository, part.bytes)
      return true
    } catch {}
  }
  await clearClone(destination)
  return false
}

export async function clearClone(destination: string): Promise<void> {
  try {
    await deleteFolder(destination)
  } catch (error) {
    console.warn(`[clone] ${destination}: what the clone left was not removed: ${(error as Error).message}`)
  }
}

/** What a new copy is to hold, as the engine is told; a file written for it is removed by `done`. */
export type CloneView = { ok: true; args: string[]; done: () => void } | { ok: false; error: string }

/** A view that keeps only these folders and files; of none, a copy that holds no file at all. */
export function keepingView(entries: { path: string; dir?: boolean }[]): CloneView {
  const text = viewRulesFor(entries)
  for (let at = Date.now(); ; at++) {
    const file = join(tmpdir(), `vello-view-${at.toString(36)}.txt`)
    try {
      writeFileSync(file, text, { flag: 'wx', mode: 0o600 })
      return { ok: true, args: ['--view', file], done: () => rmSync(file, { force: true }) }
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      if (code !== 'EEXIST') return { ok: false, error: `could not write the view rules: ${message}` }
    }
  }
}

/** The rules of a person's own view file. */
export function givenView(file: string): CloneView {
  const path = resolve(file)
  return existsSync(path)
    ? { ok: true, args: ['--view', path], done: () => {} }
    : { ok: false, error: `no view file at ${path}` }
}

export const WHOLE_VIEW: CloneView & { ok: true } = { ok: true, args: [], done: () => {} }
