import { takeUpRunners } from './actions/runner.ts'
import { pushOwed } from './copy/cycle/cycle-events.ts'
import { stopQuietTimes } from './copy/cycle/quiet-time.ts'
import { liftSwaps } from './copy/record/lift-swaps.ts'
import { restoreSwaps } from './copy/record/restore-swaps.ts'
import { superposedAfterTransfer } from './copy/record/swap.ts'
import { forgetFollowing, markSynced } from './copy/record/synced-mark.ts'
import { keepEveryRecord, recordBeforeMerge } from './copy/transfer/record-through-merge.ts'
import { clearRefusedClone } from './downloads/partial-downloads.ts'
import { piecesAfterRun } from './downloads/piece-index.ts'
import { joinAroundRuns } from './engine/around-runs.ts'
import { startedAsDaemon, watchAsDaemon } from './engine/engine-daemon.ts'
import { joinFromAbove } from './engine/from-above.ts'
import { startPipeServer } from './engine/pipe-server.ts'
import { joinStopVault } from './engine/stopping.ts'
import { joinHeldRuns } from './folders/resume.ts'
import { keepSecretsOut, keepsSecretsOut } from './never-share/holds-secrets.ts'
import { linkedHere } from './projects/links.ts'
import { afterLinkedPush, linksAfterTransfer } from './projects/links-after-run.ts'
import { isServiceLinked } from './service-calls/service-link.ts'
import { startReading } from './start-reading.ts'
import { tagsAfterTransfer } from './team/tags-after-transfer.ts'
import { armFollow, disarmAllFollows } from './watching/follow-tick.ts'
import { stopAllDoorbells } from './watching/project-doorbell.ts'
import { closeAllWatches, isWatched } from './watching/watched.ts'

let started = false

/**
 * Makes the vault ready in this process. Every program calls it once, before anything else of the vault.
 *
 * The engine's defaults come first: they are part of what names the engine pipe.
 */
export function startVault(): void {
  if (started) return
  started = true
  startReading()
  joinParts()
  const serving = startPipeServer()
  if (startedAsDaemon()) void watchAsDaemon(serving)
}

/** Hands the lower parts what they ask of the higher ones. */
function joinParts(): void {
  joinHeldRuns(takeUpRunners)
  joinFromAbove({
    clearRefusedClone,
    linkedHere,
    hearsOfEveryMove: root => isServiceLinked() && isWatched(root),
  })
  joinAroundRuns('swaps', {
    before: run => liftSwaps(run.root),
    always: (run, lifted) => restoreSwaps(run.root, lifted),
  })
  joinAroundRuns('secrets', {
    before: run => keepsSecretsOut(run.root),
    always: (run, kept) => (kept ? keepSecretsOut(run.root) : undefined),
  })
  joinAroundRuns('superposition record', {
    before: recordBeforeMerge,
    succeeded: (run, _, before) => keepEveryRecord(run.root, before),
  })
  joinAroundRuns('synced mark', { succeeded: markSynced, failed: forgetFollowing })
  joinAroundRuns('linked push', { succeeded: run => afterLinkedPush(run.copy) })
  joinAroundRuns('links', { succeeded: (run, result) => linksAfterTransfer(run.copy, result.out) })
  joinAroundRuns('tags', { succeeded: tagsAfterTransfer })
  joinAroundRuns('own versions', { succeeded: run => superposedAfterTransfer(run.copy) })
  joinAroundRuns('piece index', { succeeded: piecesAfterRun })
  joinStopVault('folder watches', closeAllWatches)
  joinStopVault('quiet times', stopQuietTimes)
  joinStopVault('follow timers', disarmAllFollows)
  joinStopVault('doorbells', stopAllDoorbells)
  pushOwed.on(armFollow)
}
