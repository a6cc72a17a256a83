import { eventList } from '../../base/event-list.ts'
import type { VornidePhase } from './phases.ts'
import { getVornideFileCount, isVornideReady, nudgeVornideReconnect } from './request-pipe.ts'

type VornideStatus = { phase: VornidePhase; fileCount: number }

const told = eventList<[VornideStatus]>()
let last: VornidePhase = 'waiting'

export const vornideStatusTold = told.on

export function reportPhase(phase: VornidePhase): void {
  last = phase
  told.tell({ phase, fileCount: phase === 'ready' ? getVornideFileCount() : 0 })
}

/** Where the search service is now; whoever asks while it is away has it looked for. */
export function vornideStatus(): VornideStatus {
  if (isVornideReady()) return { phase: 'ready', fileCount: getVornideFileCount() }
  nudgeVornideReconnect()
  return { phase: last, fileCount: 0 }
}
