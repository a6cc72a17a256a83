import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { statAt } from '../../../../base/stat-at.ts'
import { readPosition } from '../../../history/position.ts'
import { fileAt } from '../../files/file-at.ts'
import { dropTmp, tmpIn } from '../../files/scratch.ts'

type SavedAndWorking = { ok: true; saved: Buffer; working: Buffer } | { ok: false; error: string }

/** A changed file's bytes at a save, by default the copy's own, and on disk; a side that lacks the file is empty. */
export async function savedAndWorking(
  root: string,
  rel: string,
  change: string,
  at?: string,
): Promise<SavedAndWorking> {
  const save = change.startsWith('A') ? undefined : (at ?? (await readPosition(root).catch(() => null))?.revision)
  const scratch = tmpIn(root, 'blocks')
  try {
    const saved = save ? await fileAt(root, rel, save, scratch) : 'absent'
    if (saved === 'failed') return { ok: false, error: `the saved version of ${rel} could not be read` }
    return {
      ok: true,
      saved: saved === 'written' ? readFileSync(scratch) : Buffer.alloc(0),
      working: bytesOnDisk(join(root, rel)),
    }
  } catch (error) {
    return { ok: false, error: `${rel} could not be read: ${(error as Error).message}` }
  } finally {
    dropTmp(scratch)
  }
}

/** A pipe in its place is no file, and reading it would not end. */
function bytesOnDisk(file: string): Buffer {
  return statAt(file)?.isFile() ? readFileSync(file) : Buffer.alloc(0)
}
