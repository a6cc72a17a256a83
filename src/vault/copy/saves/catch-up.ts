import { resolve } from 'node:path'
import { Refusal } from '../../../base/refused.ts'
import { unstageAll } from '../../engine/stage.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { vaultReachable } from '../../projects/wait-for-cloud.ts'
import { holdingCopy, STILL_WORKING } from '../../turns/holding-copy.ts'
import { carryEdits } from '../transfer/carry-edits.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { saveNow } from './asked-saves.ts'

/** Moves a copy to its branch's newest save, with the person's edits, and saves them. */
export async function catchUp(folder: string): Promise<{ ok: boolean; error?: string; saved?: boolean }> {
  const root = resolve(folder)
  const moved = await holdingCopy(root, async () => {
    await unstageAll(root)
    if (isPublished(root)) await syncOnce(root, { reach: vaultReachable(root), mayTell: true })
    // Where the same lines were changed, the save itself keeps both.
    return (await carryEdits(root).catch(refusedHere)) ?? {}
  })
  if (!moved) return { ok: false, error: STILL_WORKING }
  const { ok, error, saved } = await saveNow(root)
  return { ok, ...(error !== undefined && { error }), ...(saved !== undefined && { saved }) }
}

function refusedHere(error: unknown): undefined {
  if (!(error instanceof Refusal)) throw error
}
