import { refreshVersionCount } from '../../history/version-count.ts'
import { TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { isStaging } from '../saving/staging-list.ts'
import { armTimer } from './quiet-time.ts'
import { versionCycle } from './version-cycle.ts'

/** Saves what changed in a folder while nobody watched it, unless a staging list says what the next save takes. */
export async function saveChangesWhileAway(path: string): Promise<void> {
  if (await isStaging(path)) return
  const saved = await versionCycle(path, null, 'auto: changes while away', TURN_WAIT_MS)
  // A disk that was full may have room by then.
  if (typeof saved === 'object' && saved.outcome === 'failed')
    armTimer(path, () => void saveChangesWhileAway(path).catch(() => {}))
  await refreshVersionCount(path)
}
