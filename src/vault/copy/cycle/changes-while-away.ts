import { refreshVersionCount } from '../../history/version-count.ts'
import { waitForCycleSlot } from '../../turns/runtime.ts'
import { readPick } from '../saving/pick.ts'
import { versionCycle } from './version-cycle.ts'

/** Saves what changed in a folder while nobody watched it, unless a staging list says what the next save takes. */
export async function saveChangesWhileAway(path: string): Promise<void> {
  if (readPick(path).length > 0) return
  await waitForCycleSlot(path)
  await versionCycle(path, null, 'auto: changes while away')
  await refreshVersionCount(path)
}
