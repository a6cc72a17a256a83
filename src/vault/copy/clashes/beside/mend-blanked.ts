import { join } from 'node:path'
import { readRegularFile } from '../../../../base/files-and-folders.ts'
import { DOT_IGNORE } from '../../../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../../projects/manifest.ts'
import { SUPERPOSED_FILE } from '../../../rules/own-folders.ts'
import { keptTo } from '../../files/file-at.ts'
import { moveInto } from '../../files/put-in-place.ts'
import { withScratch } from '../../files/scratch.ts'

/**
 * Brings back the shared files of ours that a power cut left blank. Saved like that, the record would end every clash for
 * everybody, and the never-share list would let out what it keeps here.
 */
export async function mendBlanked(root: string): Promise<void> {
  // Somebody may have emptied the list, but nobody has filled it with zeros.
  const isBlanked = (path: string) => isBlank(join(root, path), path !== DOT_IGNORE)
  for (const path of [SUPERPOSED_FILE, MANIFEST_FILE, DOT_IGNORE].filter(isBlanked)) {
    await withScratch(root, 'blanked', async scratch => {
      if ((await keptTo(root, path, scratch)) === 'written') moveInto(scratch, join(root, path))
    })
  }
}

function isBlank(file: string, mayBeEmpty: boolean): boolean {
  try {
    const bytes = readRegularFile(file)
    return bytes.every(byte => byte === 0) && (mayBeEmpty || bytes.length > 0)
  } catch {
    return false
  }
}
