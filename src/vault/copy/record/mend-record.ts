import { join } from 'node:path'
import { keptTo } from './file-at.ts'
import { dropTmp, moveInto, tmpIn } from './scratch.ts'
import { recordText, SUPERPOSED_FILE } from './superposition-record.ts'

/** Brings back a record of clashes that a power cut left blank: saved like that, it would end every clash for everybody. */
export async function mendRecord(root: string): Promise<void> {
  if (!/^\0*$/.test(recordText(root) ?? 'none')) return
  const scratch = tmpIn(root, 'record')
  try {
    if ((await keptTo(root, SUPERPOSED_FILE, scratch)) === 'written') moveInto(scratch, join(root, SUPERPOSED_FILE))
  } finally {
    dropTmp(scratch)
  }
}
