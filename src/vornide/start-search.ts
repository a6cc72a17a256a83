import { paced } from '../base/pace.ts'
import { joinRecentFiles } from '../vault/folders/suggestions.ts'
import { vornideFindRecent } from './find-files.ts'
import { refreshUserFileIndex, setMaintainOwnIndex } from './platform-tools/linux-search.ts'
import { startVornide, stopVornide, type VornideStart } from './service/start-vornide.ts'
import { startCensusLoop, stopCensusLoop } from './service/usage-census.ts'
import { reportPhase } from './service/vornide-status.ts'

const FIRST_INDEX_MS = 15_000

/** Makes finding files ready beside the window: on Windows the search service, on Linux an index of the home folder. */
export async function startSearch(given: Pick<VornideStart, 'ask' | 'shareCli'>): Promise<void> {
  setMaintainOwnIndex(true)
  setTimeout(refreshUserFileIndex, paced(FIRST_INDEX_MS), true).unref()
  joinRecentFiles(vornideFindRecent)
  const isReady = await startVornide({ ...given, onPhase: reportPhase })
  reportPhase(isReady ? 'ready' : 'failed')
  if (isReady) startCensusLoop()
}

/** The search service itself keeps running. */
export function stopSearch(): void {
  stopCensusLoop()
  stopVornide()
}
