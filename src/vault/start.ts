import { withClashMarks } from './copy/clashes/clash-marks.ts'
import { stopQuietTimes } from './copy/cycle/quiet-time.ts'
import { piecesAfterRun } from './downloads/piece-index.ts'
import { joinAroundRuns } from './engine/around-runs.ts'
import { startedAsDaemon, watchAsDaemon } from './engine/engine-daemon.ts'
import { joinFromAbove } from './engine/from-above.ts'
import { setEngineDefaults } from './engine/kelm-env.ts'
import { startPipeServer } from './engine/pipe-server.ts'
import { joinStopVault } from './engine/stopping.ts'
import { traceHttp } from './engine/trace.ts'
import { addRowLayer } from './history/row-layers.ts'
import { linkedHere } from './projects/links.ts'
import { afterLinkedPush, linksAfterTransfer } from './projects/links-after-run.ts'
import { tellMoved } from './projects/tell-moved.ts'

let started = false

/**
 * Makes the vault ready in this process. Every program calls it once, before anything else of the vault.
 *
 * The engine's defaults come first: they are part of what names the engine pipe.
 */
export function startVault(): void {
  if (started) return
  started = true
  setEngineDefaults()
  joinParts()
  const serving = startPipeServer()
  if (startedAsDaemon()) void watchAsDaemon(serving)
  traceHttp()
}

/** Hands the lower parts what they ask of the higher ones. */
function joinParts(): void {
  joinFromAbove({ linkedHere, tellMoved })
  joinAroundRuns('linked push', { succeeded: run => afterLinkedPush(run.copy) })
  joinAroundRuns('links', { succeeded: (run, result) => linksAfterTransfer(run.copy, result.out) })
  joinAroundRuns('piece index', { succeeded: piecesAfterRun })
  addRowLayer('clashes', withClashMarks)
  joinStopVault('quiet times', stopQuietTimes)
}
