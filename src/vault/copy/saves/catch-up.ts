import { resolve } from 'node:path'
import { kelmTransfer } from '../../engine/kelm.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { unstageAll } from '../../engine/stage.ts'
import { holdingCopy, STILL_WORKING } from '../../turns/holding-copy.ts'
import { noteStatus } from '../../turns/runtime.ts'
import { saveNow } from './asked-saves.ts'
import { secretInTheWay } from './commit/gone-back.ts'

/** Moves a copy to its branch's newest save, keeps the person's edits in the folder, and saves them. */
export async function catchUp(folder: string): Promise<{ ok: boolean; error?: string; saved?: boolean }> {
  const root = resolve(folder)
  const moved = await holdingCopy(root, async project => {
    await unstageAll(root)
    const secret = await secretInTheWay(root, 'tip')
    if (secret) return { ok: false, out: secret }
    const run = await kelmTransfer(root, ['sync', '--forward-changes'])
    if (!run.ok) return { ok: false, out: (await secretInTheWay(root, 'remote')) ?? run.out }
    noteStatus(project, 'ready')
    return run
  })
  if (!moved) return { ok: false, error: STILL_WORKING }
  if (!moved.ok) return { ok: false, error: scrubKelm(moved.out).slice(0, 200) || 'could not catch up' }
  const { ok, error, saved } = await saveNow(root)
  return { ok, ...(error !== undefined && { error }), ...(saved !== undefined && { saved }) }
}
