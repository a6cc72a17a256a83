import { AROUND_ENGINE_RUNS } from './around-engine-runs.ts'
import { cloudListChanged } from './cloud/cloud-projects.ts'
import { pushOwed } from './copy/saves/one-save.ts'
import { stopQuietTimes } from './copy/saves/quiet-time.ts'
import { clearRefusedClone } from './downloads/partial-downloads.ts'
import { setAroundRuns } from './engine/engine-run.ts'
import { joinFromAbove } from './engine/from-above.ts'
import { startResidentPipe } from './engine/residents/pipe-server.ts'
import { joinStopVault } from './engine/stopping.ts'
import { tellLiveChanged } from './engine/tree-changes.ts'
import { linkedHere } from './projects/project-links.ts'
import { closeServiceLink } from './service/app-link.ts'
import { startWhereAllowed } from './service/service-start.ts'
import { joinServiceStart } from './service-calls/hand-to-service.ts'
import { isServiceLinked } from './service-calls/service-process.ts'
import { startReading } from './start-reading.ts'
import { LEFT_HALF_DONE } from './take-up-left.ts'
import { takeUpInTurn } from './turns/holding-copy.ts'
import { setTakeUpHere, setTakeUps } from './turns/left-behind.ts'
import { stopWatching } from './watching/folder-watch.ts'
import { stopAllDoorbells } from './watching/project-bells.ts'
import { armFollow, disarmAllFollows } from './watching/retry-pushes.ts'
import { isWatched } from './watching/watch-tree.ts'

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
  void startResidentPipe()
}

/** Hands the lower parts what they ask of the higher ones. */
function joinParts(): void {
  joinServiceStart(startWhereAllowed)
  joinFromAbove({
    clearRefusedClone,
    linkedHere,
    hearsOfEveryMove: root => isServiceLinked() && isWatched(root),
  })
  setAroundRuns(AROUND_ENGINE_RUNS)
  setTakeUps(LEFT_HALF_DONE)
  setTakeUpHere(takeUpInTurn)
  joinStopVault('folder watches', stopWatching)
  joinStopVault('quiet times', stopQuietTimes)
  joinStopVault('follow timers', disarmAllFollows)
  joinStopVault('doorbells', () => {
    closeServiceLink()
    stopAllDoorbells()
  })
  pushOwed.on(armFollow)
  cloudListChanged.on(() => tellLiveChanged(''))
}
