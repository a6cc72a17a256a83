import { refreshVersionCount } from '../../history/version-count.ts'
import { TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { isStaging } from '../saving/staging-list.ts'
import { versionCycle } from './version-cycle.ts'

/** Saves what changed in a folder while nobody watched it, unless a staging list says what the next save takes. */
export async function saveChangesWhileAway(path: string): Promise<void> {
  if (await isStaging(path)) return
  await versionCycle(path, null, 'auto: changes while away', TURN_WAIT_MS)
  await refreshVersionCount(path)
}
