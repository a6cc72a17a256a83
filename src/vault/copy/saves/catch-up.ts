import { resolve } from 'node:path'
import { Refusal } from '../../../base/refused.ts'
import { unstageAll } from '../../engine/stage.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { vaultReachable } from '../../projects/wait-for-cloud.ts'
import { holdingCopy, STILL_WORKING } from '../../turns/holding-copy.ts'
import { carryEdits } from '../transfer/carry-edits.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { saveNow } from './asked-saves.ts'

/** `aside` tells of files that were in the way. */
type CaughtUp = { ok: boolean; error?: string; saved?: boolean; aside?: string }

/** Moves a copy to its branch's newest save, with the person's edits, and saves them. */
export async function catchUp(folder: string): Promise<CaughtUp> {
  const root = resolve(folder)
  const moved = await holdingCopy(root, async () => {
    await unstageAll(root)
    const sync = isPublished(root) ? await syncOnce(root, { reach: vaultReachable(root), mayTell: true }) : undefined
    // Where the same lines were changed, the save itself keeps both.
    const carried = await carryEdits(root).catch(refusedHere)
    return { told: [sync?.aside, carried?.aside].filter(Boolean).join('. ') }
  })
  if (!moved) return { ok: false, error: STILL_WORKING }
  const { ok, error, saved } = await saveNow(root)
  const aside = moved.told && { aside: moved.told }
  return { ok, ...(error !== undefined && { error }), ...(saved !== undefined && { saved }), ...aside }
}

function refusedHere(error: unknown): undefined {
  if (!(error instanceof Refusal)) throw error
}
