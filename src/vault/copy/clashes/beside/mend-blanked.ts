import { join } from 'node:path'
import { readRegularFile } from '../../../../base/files-and-folders.ts'
import { DOT_IGNORE } from '../../../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../../projects/manifest.ts'
import { SUPERPOSED_FILE } from '../../../rules/own-folders.ts'
import { keptTo } from '../../files/file-at.ts'
import { moveInto } from '../../files/put-in-place.ts'
import { withScratch } from '../../files/scratch.ts'

/**
 * Brings back the shared files of ours that a power cut left blank, or of which only a part was written. Saved like that, the
 * record would end every clash for everybody, and the never-share list would let out what it keeps here.
 */
export async function mendBlanked(root: string): Promise<void> {
  for (const path of [SUPERPOSED_FILE, MANIFEST_FILE, DOT_IGNORE].filter(path => isDamaged(root, path))) {
    await withScratch(root, 'blanked', async scratch => {
      if ((await keptTo(root, path, scratch)) === 'written') moveInto(scratch, join(root, path))
    })
  }
}

function isDamaged(root: string, path: string): boolean {
  let text: string
  try {
    text = readRegularFile(join(root, path)).toString('utf8')
  } catch {
    return false
  }
  // Somebody may have emptied the list, but nobody has filled it with zeros.
  const isBlank = /^\0*$/.test(text)
  if (path === DOT_IGNORE) return isBlank && text !== ''
  // A merge that waits has marked the lines of both sides there.
  return isBlank || !(isJson(text) || text.includes('<<<<<<<'))
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}
