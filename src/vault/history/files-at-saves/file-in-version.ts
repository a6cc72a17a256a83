import { kelm } from '../../engine/kelm.ts'
import { kelmRows } from '../../engine/output/kelm-rows.ts'
import { pathArg } from '../../engine/path-args.ts'
import { rootFor } from '../file-in-copy.ts'
import { ZERO_HASH } from '../save-row.ts'

/** Whether the file is in the copy's current save; false also when that could not be read. */
export async function fileInVersionQuiet(root: string, file: string): Promise<boolean> {
  return (await fileInCurrentSave(root, file)) === 'held'
}

/** The same for who acts on a missing file: tells a save that lacks it from one that could not be read. */
export async function fileInCurrentSave(root: string, file: string): Promise<'held' | 'absent' | 'unread'> {
  const place = rootFor(root, file, false)
  if (!place) return 'absent'
  // As records, which a resident engine answers without a new process.
  const run = await kelm(root, ['--json', 'file', 'info', pathArg(place.rel)], { offline: true })
  const hash = kelmRows<{ hash?: string }>(run.out, 'fileInfo')[0]?.hash
  if (hash && !ZERO_HASH.test(hash)) return 'held'
  return run.ok ? 'absent' : 'unread'
}
