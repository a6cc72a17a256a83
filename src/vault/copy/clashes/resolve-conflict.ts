import { copyFileSync, existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { kelm } from '../../engine/kelm.ts'
import { pathArg } from '../../engine/path-arg.ts'
import { scrubKelm } from '../../engine/scrub.ts'
import { readPosition } from '../../history/position.ts'
import { refreshVersionCount } from '../../history/version-count.ts'
import { type ProjectRuntime, runtimeOf } from '../../projects/runtime.ts'
import { stageByName, unstageByName } from '../record/stage-by-name.ts'
import { stopShowing } from '../record/swapped-edits.ts'
import { commitVersion } from '../saving/commit.ts'
import { commitRefusal } from '../saving/commit-words.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { remoteRevision } from '../transfer/remote-revision.ts'
import { type ClashStatus, clashStatusOf, removeSidecars, sidecarOf } from './clash-status.ts'
import { linesOf, MARKER_LINE, markerBytes, markerText, pickMarkerSide, wholeFileConflict } from './conflict-markers.ts'
import { detectConflict } from './detect-conflict.ts'
import { pushClashSave } from './push-clash-save.ts'

const NOTHING_SAVED = /nothing staged|nothing to commit|no changes/i

export type ResolveChoice = 'mine' | 'theirs' | 'file'
export type Resolved = { ok: true } | { ok: false; error: string }

const MESSAGES: Record<ResolveChoice, string> = {
  mine: "resolved: kept this computer's changes",
  theirs: "resolved: took the other side's changes",
  file: 'resolved: fixed by hand',
}

/** Ends a waiting merge by one side's files, or by the files as the person fixed them. */
export function resolveConflict(root: string, choice: ResolveChoice): Promise<Resolved> {
  return whileBusy(root, async runtime => {
    const merge = await mergeToEnd(root, runtime, choice)
    if (!merge) throw new Error('nothing to resolve: no file here clashes')
    const marked = choice === 'file' ? merge.files.find(path => holdsMarks(root, path)) : undefined
    if (marked) throw new Error(`${marked} still has the marked lines in it, fix them first or pick a side`)
    stopShowing(root, merge.files)
    for (const path of merge.files) {
      if (choice !== 'file') await takeSide(root, path, choice, merge.incoming)
      // The engine takes a file off its list only when it was unstaged and then staged by name.
      await unstageByName(root, [path], { offline: false })
      await stageByName(root, [path], { offline: false })
      removeSidecars(root, path)
    }
    const commit = await commitVersion(root, MESSAGES[choice], { offline: true, timeoutMs: 600_000 })
    if (!commit.ok && !NOTHING_SAVED.test(commit.out)) throw new Error(commitRefusal(commit.out))

    delete runtime.conflictFiles
    await kelm(root, ['sync'], { timeoutMs: 300_000 })
    await pushClashSave(root, runtime)
    runtime.lastVersionAt = Date.now()
    await refreshVersionCount(root)
  })
}

/** Undoes a waiting merge: the files are again as in the copy's save. */
export function abortMerge(root: string): Promise<Resolved> {
  return whileBusy(root, async runtime => {
    if (!runtime.conflictFiles?.length) await detectConflict(root, runtime, { markOnly: true })
    const files = runtime.conflictFiles ?? []
    const run = await kelm(root, ['branch', 'merge', 'abort'])
    if (!run.ok) throw new Error(scrubKelm(run.out).slice(0, 200) || 'could not undo the merge')
    for (const path of files) removeSidecars(root, path)
    runtime.status = 'ready'
    delete runtime.conflictFiles
    delete runtime.detail
  })
}

async function whileBusy(root: string, operation: (runtime: ProjectRuntime) => Promise<void>): Promise<Resolved> {
  await awaitOurPush(root)
  const runtime = runtimeOf(root)
  if (runtime.busy) return { ok: false, error: 'busy saving, try again in a moment' }
  runtime.busy = true
  try {
    await operation(runtime)
    return { ok: true }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  } finally {
    runtime.busy = false
  }
}

type Merge = Pick<ClashStatus, 'files' | 'incoming'>

/**
 * The merge that waits, if one does. One that this process did not know of is kept side by side when it can be, unless
 * the person has fixed its files by hand. A merge without clashing files only lacks its save.
 */
async function mergeToEnd(root: string, runtime: ProjectRuntime, choice: ResolveChoice): Promise<Merge | null> {
  const run = await kelm(root, ['status'], { offline: true, timeoutMs: 30_000 })
  const status = clashStatusOf(run.out)
  const known = runtime.conflictFiles ?? []
  if (!status.waits) {
    // Another process has ended the merge that this one remembers.
    if (runtime.status === 'conflict') runtime.status = 'ready'
    delete runtime.conflictFiles
    return null
  }
  if (known.length === 0) {
    const fixed = choice === 'file' && !status.files.some(path => holdsMarks(root, path))
    if (!(await detectConflict(root, runtime, { markOnly: fixed }))) return null
  }
  return { ...status, files: status.files.length > 0 ? status.files : known }
}

/** Whether a file still holds lines that the merge marked; a line of "=" that a side had itself is none. */
function holdsMarks(root: string, path: string): boolean {
  const text = markerText(join(root, path))
  if (text === null) return false
  const sides = (['mine', 'theirs'] as const).flatMap(side => {
    const file = sidecarOf(root, path, side)
    return file ? linesOf(markerText(file) ?? '') : []
  })
  const own = new Set(sides.map(line => line.trimEnd()))
  return linesOf(text).some(line => MARKER_LINE.test(line) && !own.has(line.trimEnd()))
}

async function takeSide(root: string, path: string, side: 'mine' | 'theirs', incoming?: string): Promise<void> {
  const file = join(root, path)
  const sidecar = sidecarOf(root, path, side)
  if (sidecar) return copyFileSync(sidecar, file)
  // The engine lays each side's file beside it: a side without one has deleted the file.
  if (sidecarOf(root, path, side === 'mine' ? 'theirs' : 'mine')) return rmSync(file, { force: true })
  if (!existsSync(file)) return

  const text = markerText(file)
  const picked = text === null ? null : pickMarkerSide(text, side)
  const whole = text !== null && wholeFileConflict(text)
  if (picked !== null && !whole) return writeFileSync(file, markerBytes(picked))
  if (side === 'theirs') await takeFrom(root, path, incoming ?? (await remoteRevision(root)), THEIRS)
  else if (whole) await takeFrom(root, path, (await readPosition(root))?.revision, MINE)
}

const THEIRS = { unknown: "the other side's version of", failed: "could not take the other side's" }
const MINE = { unknown: "this copy's version of", failed: "could not keep this copy's" }

async function takeFrom(
  root: string,
  path: string,
  save: string | null | undefined,
  words: typeof THEIRS,
): Promise<void> {
  if (!save) throw new Error(`could not work out ${words.unknown} ${path}`)
  await unstageByName(root, [path], { offline: false })
  const run = await kelm(root, ['reset', pathArg(path), '--revision', save])
  if (!run.ok) throw new Error(`${words.failed} ${path}: ${run.out.slice(0, 160)}`)
}
