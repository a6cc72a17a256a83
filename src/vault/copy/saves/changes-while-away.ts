import { copyStatus } from '../../engine/copy-status.ts'
import { refreshVersionCount } from '../../history/position.ts'
import { unsavedHere } from '../../history/project-status.ts'
import { recordAt } from '../../projects/projects-file.ts'
import { TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { runtimeOf } from '../../turns/runtime.ts'
import { isStaging } from './commit/staging-list.ts'
import { versionCycle } from './one-save.ts'
import { armTimer, noteReadWhole } from './quiet-time.ts'
import { WHILE_AWAY } from './save-message.ts'

/** Saves what changed in a folder while nobody watched it, unless a staging list says what the next save takes. */
export async function saveChangesWhileAway(path: string): Promise<void> {
  if (await isStaging(path)) return
  if (await isUntouched(path)) noteReadWhole(path)
  else {
    const saved = await versionCycle(path, null, WHILE_AWAY, TURN_WAIT_MS)
    // A disk that was full may have room by then.
    if (typeof saved === 'object' && saved.outcome === 'failed')
      armTimer(path, () => void saveChangesWhileAway(path).catch(() => {}))
  }
  await refreshVersionCount(path)
}

/**
 * Whether there is nothing to save, as the engine that runs already tells: a save starts others. One that sends its saves
 * by itself also gets those of others with each.
 */
async function isUntouched(path: string): Promise<boolean> {
  const { autoPush, vaultAt } = recordAt(path) ?? {}
  if ((autoPush && vaultAt !== undefined) || runtimeOf(path).status !== 'ready') return false
  const status = await copyStatus(path)
  return status.ok && !status.mergeWaits && (await unsavedHere(path))?.length === 0
}
