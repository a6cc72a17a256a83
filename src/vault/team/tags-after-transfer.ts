/*
 * Brings a copy's tags up to date after a transfer without holding up the transfer's answer for
 * long. The refresh and the recording of news run as one piece of background work, raced against a
 * timer. Whichever settles first releases the caller, and the work carries on by itself if the
 * timer wins.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { pathKey } from '../../install/path-key.ts'
import type { EngineRun } from '../engine/engine-run.ts'
import { switches } from '../engine/environment-switches.ts'
import { stopSignal } from '../engine/stopping.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { askBranchesEarly, branchesAsked } from '../history/read-branches.ts'
import { forgetWalk, localFiles } from '../never-share/local-walk.ts'
import { refreshTags } from '../tags/refresh-tags.ts'
import { tagIO } from '../tags/tag-link.ts'
import { batchAtTransfer, recordSinceAnchor } from './since-start.ts'

const USUAL_TAKE_MS = 2000

/** How long a transfer's answer waits for the tags that it brings. */
function tagsEarlyTakeMs(): number {
  // An unset or non-numeric variable gives NaN and "0" gives 0; both are falsy and fall back to
  // 2000, while "500" gives 500.
  return Number(process.env.VELLORAN_TAGS_TAKE_MS) || USUAL_TAKE_MS
}

/**
 * A copy met the vault: its tags are brought up to date, and its news start here. What takes long goes on behind the
 * transfer's answer.
 */
export async function tagsAfterTransfer({ copy, verb }: Pick<EngineRun, 'copy' | 'verb'>): Promise<void> {
  forgetWalk(copy)
  const repository = repoIdAt(copy)
  if (!repository) return
  const batch = batchAtTransfer(copy, repository)
  if (verb === 'clone' && !branchesAsked.has(pathKey(copy))) askBranchesEarly(copy, repository)
  const done = new AbortController()
  const work = refreshAndRecord(copy, repository, batch).finally(() => done.abort())
  const take = tagsEarlyTakeMs()
  // Finished work aborts the timer, whose rejection becomes false; `ref: false` keeps the timer
  // from holding the process open.
  const tooLong = wait(take, true, { signal: done.signal, ref: false }).catch(() => false)
  const late = await Promise.race([work.then(() => false), tooLong])
  if (late && switches().kelmTrace) {
    process.stderr.write(`[tags] the refresh took over ${take} ms; it completes behind the answer\n`)
  }
}

/**
 * Each step catches its own failure, so a failed refresh still lets the news be recorded.
 */
async function refreshAndRecord(root: string, repository: string, batch: Promise<number>): Promise<void> {
  try {
    await refreshTags(tagIO(root, repository), localFiles(root))
  } catch (error) {
    console.warn(`[tags] ${root}: ${(error as Error).message}`)
  }
  try {
    await batch
    if (!stopSignal().aborted) await recordSinceAnchor(root, repository, batch)
  } catch (error) {
    console.warn(`[since] ${root}: ${(error as Error).message}`)
  }
}
