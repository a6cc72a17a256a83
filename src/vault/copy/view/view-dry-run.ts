import { firstFew } from '../../../base/first-few.ts'
import { kelm } from '../../engine/kelm.ts'
import { heldOpenWords, scrubKelm } from '../../engine/output/error-words.ts'
import { readViewSync, STOPPED_BY_FILES, type ViewSyncReading } from '../../engine/output/sync-output.ts'
import { wholeRead } from '../../engine/output/why-stopped.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'

export const STAGED_WORDS =
  'some files are staged for the next save (`quarn add`): save them, or unstage them (`quarn unstage .`), then change what this copy keeps'
export const BOTH_WAYS_WORDS =
  'these rules were written by hand, and the change both takes in more and leaves some out, which cannot be done safely in one step: leave out what goes first (sparse-checkout --remove), then take in what comes (--add)'

/** Another process changed the view since this change of it was worked out. */
export const CHANGED_MEANWHILE = {
  ok: false as const,
  error: 'what this copy keeps was changed from elsewhere meanwhile: ask again',
}

/** Asks the engine what syncing the copy's save again under the view in this file would do. */
export async function viewSyncDry(root: string, save: string, viewFile: string): Promise<ViewSyncReading> {
  const args = ['--json', '--dry-run', 'sync', save, '--view', viewFile]
  const run = await hereElseOnVault(root, async offline => wholeRead(await kelm(root, args, { offline })))
  return readViewSync(run.out)
}

type ViewSyncRefusal = { code?: string; error: string }

/** Why a sync with such a reading cannot be done. */
export function viewSyncRefusal(reading: ViewSyncReading): ViewSyncRefusal {
  if (isStagedRefusal(reading)) return { code: 'staged', error: STAGED_WORDS }
  const plain = reading.out.split('\n').filter(line => !line.startsWith('{'))
  const heldOpen = heldOpenWords([reading.message, ...plain].join('\n'))
  if (heldOpen) return { code: 'in_use', error: heldOpen }
  if (reading.leavingUnsaved.length > 0) return { code: 'both_ways', error: BOTH_WAYS_WORDS }
  if (reading.status === STOPPED_BY_FILES && reading.inTheWay.length > 0) {
    const them = reading.inTheWay.length > 1 ? 'them' : 'it'
    const error = `${firstFew(reading.inTheWay)} could not be set aside out of the way: close what holds ${them} and try again`
    return { code: 'in_use', error }
  }
  const detail = (scrubKelm(plain.join('\n')) || reading.message).slice(0, 200) || 'kelm said nothing'
  return { error: `what this copy would take in could not be read (${detail}): nothing moved` }
}

export function isStagedRefusal({ status, message }: ViewSyncReading): boolean {
  return status === 3 && /staged state/i.test(message)
}
