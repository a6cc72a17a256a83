import { join } from 'node:path'
import { replaceFile } from '../../../base/replace-file.ts'
import type { WhyStopped } from '../../engine/output/why-stopped.ts'
import { MANIFEST_FILE, onlyNames } from '../../projects/manifest.ts'
import { keptTo } from '../files/file-at.ts'
import { dropTmp, moveInto, tmpIn } from '../files/scratch.ts'

/**
 * Makes a run that takes the copy to another save. A new name of the project, which others gave it and we wrote into its
 * folder, is no edit to stop at: nobody sees that file, and the name comes with the saves of whoever gave it.
 */
export async function pastNewName<Run extends { ok: boolean } & Pick<WhyStopped, 'edits'>>(
  root: string,
  run: () => Promise<Run>,
): Promise<Run> {
  const first = await run()
  if (first.ok || !first.edits?.includes(MANIFEST_FILE)) return first
  const text = onlyNames(root)
  const scratch = tmpIn(root, 'name')
  try {
    if (text === undefined || (await keptTo(root, MANIFEST_FILE, scratch)) !== 'written') return first
    const file = join(root, MANIFEST_FILE)
    moveInto(scratch, file)
    const again = await run()
    if (!again.ok) replaceFile(file, text)
    return again
  } finally {
    dropTmp(scratch)
  }
}
